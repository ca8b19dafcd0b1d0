/** The module, bundled for a page. See `scripts/page-scripts.mjs`. */
declare module '*.ts?script' {
  const script: string;
  export default script;
}

declare module '*.css?text' {
  const sheet: string;
  export default sheet;
}
