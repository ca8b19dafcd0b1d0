import { useEffect, useRef, useState } from 'react';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import { SystemFiles } from '../../sdk/define/system-contracts';
import { readWholeFile } from '../../sdk/define/whole-file';
import { repeatAfterOutage } from '../../sdk/events/outages';
import { toError } from '../../sdk/util/errors';
import { networkDiagnosticsContract } from './network';

export interface FileUrlState {
  url?: string;
  loading: boolean;
  error?: Error;
}

const { status } = networkDiagnosticsContract.observables;

/**
 * An address for a stored file of up to 64 MiB, valid for as long as the component shows it. A file that only another
 * device has is read once that device is connected.
 *
 * @example
 * const { url } = useFileUrl(row.photoFileId);
 * return url && <img src={url} alt={row.title} />;
 */
export function useFileUrl(fileId?: string): FileUrlState {
  const [state, setState] = useState<FileUrlState>({ loading: Boolean(fileId) });
  const [retryCount, setRetryCount] = useState(0);
  const connectionsAtRead = useRef('');

  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry starts a read
  useEffect(() => {
    setState({ loading: Boolean(fileId) });
    if (!fileId) return;
    let isAbandoned = false;
    let url: string | undefined;
    connectionsAtRead.current = describeConnections();
    repeatAfterOutage(() => readBlob(fileId)).then(
      (blob) => {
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
  }, [fileId, retryCount]);

  useEffect(() => {
    if (!state.error) return;
    const retry = () => {
      if (describeConnections() !== connectionsAtRead.current) setRetryCount((count) => count + 1);
    };
    const subscription = status.subscribe(retry);
    retry(); // a device may have connected during the read
    return () => subscription.dispose();
  }, [state.error]);

  return state;
}

/** Differs once another device has connected, or shares another store. */
function describeConnections(): string {
  const { connectionCount, connectedContextCount } = status() ?? {};
  return `${connectionCount} ${connectedContextCount}`;
}

async function readBlob(fileId: string): Promise<Blob> {
  const { tools } = hostContract(SystemFiles);
  const { bytes, mimeType } = await readWholeFile(tools.read, fileId);
  return new Blob([new Uint8Array(bytes)], { type: mimeType });
}
