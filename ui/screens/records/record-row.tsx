import { MarkdownWithMentions } from '../../mentions/markdown-with-mentions';

export interface RecordRowProps {
  icon: string;
  name: string;
  path: string;
  /** Markdown. */
  summary?: string;
}

export function RecordRow({ icon, name, path, summary }: RecordRowProps) {
  return (
    <div className="py-2">
      <div className="text-truncate">
        <i className={`${icon} me-2`} aria-hidden />
        &nbsp;
        <a href={`#${path}`}>{name || '<empty-name>'}</a>
      </div>
      {summary && (
        <div className="orvel-record-summary">
          <MarkdownWithMentions content={summary} />
        </div>
      )}
    </div>
  );
}
