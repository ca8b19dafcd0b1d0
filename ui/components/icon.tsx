/** A glyph of the icon font. It is decoration: whatever shows it has a text or a label too. */
export function Icon({ name, className = '' }: { name?: string; className?: string }) {
  return name ? <i className={`bi ${name} ${className}`} aria-hidden /> : null;
}
