/*
 * Reads a stored file from the host into a Blob and gives the component an object URL for it. A
 * change of fileId starts over: the old URL is revoked, the state returns to loading, and the new
 * read ends in either a URL or an error. Without an id there is nothing to load.
 */
import { useEffect, useState } from 'react';
import { hostContract } from '../../../sdk/contracts/host-client/host-contract';
import { SystemFiles } from '../../../sdk/define/system-contracts';
import { readWholeFile } from '../../../sdk/define/whole-file';
import { repeatAfterOutage } from '../../../sdk/events/outages';
import { toError } from '../../../sdk/util/errors';

export interface FileUrlState {
  url?: string;
  loading: boolean;
  error?: Error;
}

/**
 * An address for a stored file of up to 64 MiB, valid for as long as the component shows it.
 *
 * @example
 * const { url } = useFileUrl(row.photoFileId);
 * return url && <img src={url} alt={row.title} />;
 */
export function useFileUrl(fileId?: string): FileUrlState {
  const [state, setState] = useState<FileUrlState>({ loading: Boolean(fileId) });

  useEffect(() => {
    // Also drops the previous file's URL, which the cleanup has just revoked.
    setState({ loading: Boolean(fileId) });
    if (!fileId) return;
    let isAbandoned = false;
    let url: string | undefined;
    repeatAfterOutage(() => readBlob(fileId)).then(
      (blob) => {
        // The read itself is not cancelled. A URL made after the cleanup would never be revoked.
        if (isAbandoned) return;
        url = URL.createObjectURL(blob);
        setState({ url, loading: false });
      },
      (failure) => isAbandoned || setState({ loading: false, error: toError(failure) }),
    );
    return () => {
      isAbandoned = true;
      if (url) URL.revokeObjectURL(url);
    };
  }, [fileId]);

  return state;
}

async function readBlob(fileId: string): Promise<Blob> {
  const { tools } = hostContract(SystemFiles);
  const { bytes, mimeType } = await readWholeFile(tools.read, fileId);
  return new Blob([new Uint8Array(bytes)], { type: mimeType });
}
