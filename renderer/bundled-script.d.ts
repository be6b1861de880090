/** A script that runs elsewhere, built with all that it imports. What it exports is found in `script`. */
declare module '*?bundled' {
  const text: string;
  export default text;
}
