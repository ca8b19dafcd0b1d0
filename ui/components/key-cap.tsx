/**
 * Shows the name of a key as a small bordered cap.
 */
export function KeyCap({ name }: { name: string }) {
  return <kbd className="bg-body text-body-secondary border py-0 text-nowrap">{name}</kbd>;
}
