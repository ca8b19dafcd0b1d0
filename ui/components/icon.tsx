/** A glyph of the icon font. It is decoration: whatever shows it has a text or a label too. */
export function Icon({ name, className = '' }: { name?: string; className?: string }) {
  return name ? <i className={`bi ${name} ${className}`} aria-hidden /> : null;
}

/** The glyph that another person's text names. Any other class could spread the icon over the whole window. */
export function glyphOf(classes = ''): string | undefined {
  return /\bbi-[a-z0-9-]+/.exec(classes)?.[0];
}
