/** A page module and all it imports, as the text of one script (`scripts/pageScriptPlugin.mjs`). */
declare module '*?page-script' {
  const text: string;
  export default text;
}
