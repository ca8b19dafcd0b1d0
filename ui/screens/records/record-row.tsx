/*
 * Shows one record of a list as an icon, a link and, when there is a summary, its Markdown below.
 * Name and summary are cut by the same limit, and an empty name still leaves something to click.
 */
import { abridged, SUMMARY_MAX_LENGTH } from '../../base/abridged';
import { glyphOf, Icon } from '../../components/icon';
import { MarkdownWithMentions } from '../../mentions/markdown-with-mentions';

export interface RecordRowProps {
  icon: string;
  name: string;
  /**
   * Route without the leading `#`, which the link adds: `tools/x` becomes `#tools/x`.
   */
  path: string;
  /** Markdown. */
  summary?: string;
}

export function RecordRow({ icon, name, path, summary }: RecordRowProps) {
  return (
    <div className="py-2">
      <div className="text-truncate">
        <Icon name={glyphOf(icon)} className="me-2" />
        &nbsp;
        <a href={`#${path}`}>{abridged(name, SUMMARY_MAX_LENGTH) || '<empty-name>'}</a>
      </div>
      {summary && (
        <div className="orvel-record-summary">
          <MarkdownWithMentions content={abridged(summary, SUMMARY_MAX_LENGTH)} />
        </div>
      )}
    </div>
  );
}
