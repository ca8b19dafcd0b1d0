/**
 * Types an imported Markdown file as its text in one string.
 */
declare module '*.md' {
  const text: string;
  export default text;
}
