export interface EmptyListProps {
  /** A search has found nothing, though there may be items. */
  isSearch: boolean;
  /** The search field makes an item of what is typed there. */
  canCreate: boolean;
}

/** The line below a search field that finds nothing. */
export function EmptyList({ isSearch, canCreate }: EmptyListProps) {
  return (
    <p className="text-body-secondary text-center py-4 mb-0" role="status">
      {isSearch ? 'Nothing found.' : 'Nothing here yet.'}
      {canCreate && (isSearch ? ' Press Enter to create it.' : ' Type a name to create the first.')}
    </p>
  );
}
