// A program of this machine that counts letters, as a plug-in with one tool.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The package of it, for whoever installs it. */
export function lettersProgram(folder: string) {
  const file = join(folder, 'letters.js');
  writeFileSync(
    file,
    `process.stdin.once('data', (line) => {
       const { arguments: { text } } = JSON.parse(line);
       console.log(JSON.stringify({ ok: true, result: { letters: text.length } }));
     });`,
  );
  const inputSchema = { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] };
  const methods = [{ name: 'letters.count', description: 'Count the letters of a text.', inputSchema }];
  return { id: 'letters', name: 'Letters', command: process.execPath, args: [file], methods };
}
