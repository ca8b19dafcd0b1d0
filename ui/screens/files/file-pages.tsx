/*
 * Renders one page of files with Previous and Next buttons, and a row for each file with badges
 * for the special cases. It holds no state: a click hands a new list of cursors to onMove, and the
 * parent is expected to load that page and pass its listing back along with the cursors.
 */
import type { FileListing, ListedFile } from '../../../sdk/contracts/system/file-storage-shape';
import { abridged, SUMMARY_MAX_LENGTH } from '../../base/abridged';
import { ActionButton } from '../../components/action-button';
import { QuietBadge, type Tone } from '../../components/badge';
import { describeFileState, formatBytes, formatCount } from './file-texts';

export interface FilesPage {
  listing: FileListing;
  /** Where each page starts, from the second up to the shown one. */
  cursors: readonly string[];
}

export interface FilePagesProps extends FilesPage {
  isBusy: boolean;
  onMove(cursors: readonly string[]): void;
}

const LABELS_BY_CHUNKS = { all: 'All', some: 'Some', none: 'None' };

/**
 * The cursors work as a stack. On page 3 they are [c2, c3], so the label reads 2 + 1 = 3. Previous
 * passes [c2], whose last cursor starts page 2, and Next adds nextCursor to reach page 4. From
 * page 2, Previous passes an empty list, which stands for the first page.
 */
export function FilePages({ listing, cursors, isBusy, onMove }: FilePagesProps) {
  const { files, nextCursor, summary } = listing;
  // This tests the total of the store and not the rows of the page, so a later page that has
  // become empty still gets its buttons and can be left.
  if (summary.files === 0) return <p className="text-body-secondary">No files here yet.</p>;
  return (
    <>
      <p className="small text-body-secondary mb-2">
        Contents and deadlines below are on this device. Shared or recently saved contents may stay
        longer.
      </p>
      {(cursors.length > 0 || nextCursor) && (
        <nav className="d-flex align-items-center gap-3 mb-2" aria-label="File pages">
          <ActionButton
            label="Previous"
            disabled={isBusy || cursors.length === 0}
            onClick={() => onMove(cursors.slice(0, -1))}
          />
          <span className="small">Page {(cursors.length + 1).toLocaleString()}</span>
          <ActionButton
            label="Next"
            disabled={isBusy || !nextCursor}
            onClick={() => nextCursor && onMove([...cursors, nextCursor])}
          />
        </nav>
      )}
      {files.length === 0 && <p>No files on this page. Use Previous or Refresh to see files.</p>}
      <ul className="list-group">
        {files.map((file) => (
          <FileRow key={file.fileId} file={file} />
        ))}
      </ul>
    </>
  );
}

/**
 * Name and type are shortened for display, and an empty result gets a fallback text. The full file
 * id is shown last, which tells apart files of the same name.
 */
function FileRow({ file }: { file: ListedFile }) {
  const { referenceTables } = file;
  return (
    <li className="list-group-item text-break">
      <div className="fw-semibold">{abridged(file.name, SUMMARY_MAX_LENGTH) || 'Unnamed file'}</div>
      <FileBadges file={file} />
      <div className="small">
        <div>
          {formatBytes(file.fileSize)} ·{' '}
          {abridged(file.mimeType ?? '', SUMMARY_MAX_LENGTH) || 'Unknown file type'}
        </div>
        <div>
          {formatCount(file.referenceCount, 'reference')}
          {referenceTables.length > 0 && ` in ${referenceTables.join(', ')}`}
        </div>
        <div>Contents on this device: {LABELS_BY_CHUNKS[file.chunks]}</div>
        <div>{describeFileState(file)}</div>
        <div className="text-body-secondary">{file.fileId}</div>
      </div>
    </li>
  );
}

function FileBadges({ file }: { file: ListedFile }) {
  const badge = (tone: Tone, text: string) => (
    <QuietBadge tone={tone} className="text-wrap text-start lh-sm me-1">
      {text}
    </QuietBadge>
  );
  // A bundle shows this badge alone, even when it is also marked as legacy or kept.
  if (file.runtimeBundle) {
    return badge('secondary', 'Package bundle: freed 7 days after no package version uses it');
  }
  return (
    <>
      {file.legacy && badge('warning', 'Legacy: stays until explicit delete is available')}
      {file.kept && badge('warning', 'Kept: never freed automatically')}
    </>
  );
}
