/*
 * Pins down how a look and its strength are stored, completed, replaced and cleared, and which
 * files pass as colour tables. The settings functions are pure, so most cases compare plain
 * objects, often feeding the result of one function into the next as the panel does. One case
 * sends the filtered fields through the real normaliser of the image action, to prove that
 * leftovers of other tools don't make it refuse.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeNativeImageActionSettings } from '../../../../config/contracts/media/image-action-settings.ts';
import {
  colorFieldsOf,
  effectiveColorSettings,
  isLookMissing,
  shownLook,
  withImportedLut,
  withLook,
  withoutColors,
} from './color-settings.ts';
import { checkLutFile } from './import-lut-file.ts';

const LUT = { lutName: 'Look.cube', lutAssetId: 'asset:look', lutAssetSha256: 'a'.repeat(64) };

test('a picture is warm until somebody says otherwise; a film is not', () => {
  const lookOf = (kind: 'image' | 'video', stored: object) => {
    const { colorStyle, lutIntensity, exposure } = effectiveColorSettings(kind, { ...stored });
    return [colorStyle, lutIntensity, exposure];
  };
  assert.deepEqual(lookOf('image', {}), ['warm', 100, 0]);
  assert.deepEqual(lookOf('video', { exposure: 5 }), [undefined, 100, 5]);
  // Clearing leaves strength 0 behind, and this alone keeps the warm default from coming back;
  // choosing the empty look below does the same.
  assert.deepEqual(lookOf('image', withoutColors({ exposure: 5, ...LUT })), [undefined, 0, 0]);
  assert.deepEqual(lookOf('image', withLook({ lutIntensity: 40, colorStyle: 'warm' }, '')), [
    undefined,
    0,
    0,
  ]);
});

test('what other tools keep on the card does not hinder the preview of its colours', () => {
  const stored = { prompt: 'a red wall', cropAspect: '16:9', exposure: 5, ...LUT };
  const fields = colorFieldsOf(effectiveColorSettings('image', stored));
  assert.partialDeepStrictEqual(normalizeNativeImageActionSettings('image.color-adjust', fields), {
    exposure: 5,
    ...LUT,
  });
});

test('one look takes the place of another with all that belongs to it', () => {
  const imported = withImportedLut({ colorStyle: 'cool', lutData: 'LUT', exposure: 1 }, LUT);
  assert.deepEqual(imported, { exposure: 1, ...LUT, lutIntensity: 100 });
  // The strength of 0 becomes 100, or the chosen look would have no effect. The 30 in the next
  // case is above 0 and stays.
  assert.deepEqual(withLook({ ...imported, lutIntensity: 0 }, 'cool'), {
    exposure: 1,
    colorStyle: 'cool',
    lutIntensity: 100,
  });
  assert.deepEqual(withLook({ lutIntensity: 30 }, 'vivid'), { lutName: 'vivid', lutIntensity: 30 });
  // The old file name is found whatever its case and shows as `film`, while the imported file
  // keeps its own name.
  assert.deepEqual(
    [imported, { colorStyle: 'cool' }, { lutName: '04_Natural_Slide.cube' }, {}].map(shownLook),
    ['Look.cube', 'cool', 'film', ''],
  );
});

test('a look of which only the name is left is missing', () => {
  const looks = [
    { lutName: 'Gone.cube' },
    { lutName: 'vivid' },
    { lutName: '04_natural_slide.cube' },
    LUT,
    {},
  ];
  // Only the first has a name that is neither built in nor known and no table to go with it; the
  // last has no name, so nothing can be missing.
  assert.deepEqual(
    looks.map((look) => isLookMissing({ ...look })),
    [true, false, false, false, false],
  );
});

test('a file is a table of colours by its name, its size and its content', async () => {
  const most = 4 * 1024 ** 2;
  const table = '# made here\nlut_3d_size 33\n';
  // Turns success into an empty text and a rejection into its message, so that every case is a
  // check on a string.
  const problemOf = (name: string, content: string) =>
    checkLutFile(new File([content], name)).then(
      () => '',
      ({ message }) => message,
    );
  // Padded to exactly 4194304 bytes, the largest size that passes; one more byte is refused in the
  // next case. The ending in capitals and the keyword in small letters pass too.
  assert.equal(await problemOf('Look.CUBE', table.padEnd(most)), '');
  assert.match(await problemOf('look.cube', table.padEnd(most + 1)), /4 MB/);
  assert.match(await problemOf('look.cube', ''), /1 B/);
  assert.match(await problemOf('look.txt', table), /\.cube 格式/);
  assert.match(await problemOf('look.cube', 'LUT_3D_SIZE large'), /不是有效/);
});
