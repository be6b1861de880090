// As much of Photoshop as the script needs that selects subjects: it knows what lies in a picture's left half as its subject.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { runInNewContext } from 'node:vm';

export interface TestPhotoshop {
  /** Where the user wants subjects to be found. */
  mode: string;
  /** It may insist on that. */
  isFixed: boolean;
  /**
   * Goes up with each `open` and down with each `close`, so anything above 0 after a run is a
   * document the script left open.
   */
  open: number;
  /** What its automation answers for a script. */
  run(script: string): string;
}

const CLOUD = 'imageProcessingModeCloud';

/**
 * Serves as reference and descriptor alike. Each method keeps only its last argument under the
 * key, so the type or class passed between key and value is dropped.
 */
class Action {
  readonly values = new Map<string, unknown>();
  readonly put = (key: string, ...rest: unknown[]): void => void this.values.set(key, rest.at(-1));
  /**
   * Fields are set in order, so `put` has to be declared above these.
   */
  putProperty = this.put;
  putEnumerated = this.put;
  putBoolean = this.put;
  putReference = this.put;
  putObject = this.put;
  putClass = this.put;
}

export function startPhotoshop(): TestPhotoshop {
  const photoshop: TestPhotoshop = {
    mode: CLOUD,
    isFixed: false,
    open: 0,
    // The script sees only the names in `program` and the language's own, and its last value
    // becomes the answer. The file is read anew on each run.
    run: (script) => String(runInNewContext(readFileSync(script, 'utf8'), program)),
  };
  let steps: string[] = [];
  const program = {
    // Ids are the names themselves, so actions and keys can be compared as plain words below.
    stringIDToTypeID: (name: string) => name,
    typeIDToStringID: (name: string) => name,
    ActionReference: Action,
    ActionDescriptor: Action,
    DialogModes: { NO: 'no' },
    Units: { PIXELS: 'pixels' },
    SaveOptions: { DONOTSAVECHANGES: 'no' },
    Extension: { LOWERCASE: 'lower' },
    File: class {
      readonly path: string;
      constructor(path: string) {
        this.path = path;
      }
    },
    PNGSaveOptions: class {},
    executeActionGet: () => ({ getObjectValue: () => ({ getEnumerationValue: () => photoshop.mode }) }),
    executeAction(name: string, action: Action) {
      steps.push(name);
      const preferences = action.values.get('to') as Action | undefined;
      const mode = preferences?.values.get('imageProcessingSelectSubjectPrefs');
      // When the mode is fixed the change is ignored without an error; a script learns of it only
      // by reading the mode back.
      if (name === 'set' && !photoshop.isFixed) photoshop.mode = String(mode);
    },
    app: {
      preferences: { rulerUnits: 'cm' },
      displayDialogs: 'all',
      open({ path }: { path: string }) {
        const png = readFileSync(path);
        photoshop.open += 1;
        steps = [];
        // A PNG starts with 8 bytes of signature, then 4 of length and 4 of chunk type, which puts
        // the width at byte 16 and the height at 20.
        return {
          width: { value: png.readUInt32BE(16) },
          height: { value: png.readUInt32BE(20) },
          activeLayer: { isBackgroundLayer: true },
          saveAs({ path: output }: { path: string }) {
            // Exactly these two actions, in this order, must have run since the picture was
            // opened.
            if (steps.join() !== 'autoCutout,make') throw new Error('nothing is selected');
            // Colours stay and only alpha changes: at a width of 100, columns 0 to 49 become
            // opaque and 50 to 99 transparent.
            const left = "format=rgba,geq=r='r(X,Y)':g='g(X,Y)':b='b(X,Y)':a='if(lt(X,W/2),255,0)'";
            execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-vf', left, '-frames:v', '1', output]);
          },
          close: () => {
            photoshop.open -= 1;
          },
        };
      },
    },
  };
  return photoshop;
}
