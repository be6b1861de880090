/*
 * Edits cues through a subtitle file whose text lies in an object in memory, and compares the
 * cues, the draft and the stored text. An edit goes from begin over type to commit, which changes
 * the document and starts a save without waiting for it, so a test has to settle before it looks
 * at the store. Changes from elsewhere are made by setting the stored content directly. Texts can
 * be compared exactly because FILE already has the form that the serializer gives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failure, finding } from '../../../config/contracts/failure.ts';
import { createTextFile } from '../text-files/text-file.ts';
import { deleted, joinedWithNext, splitAt } from './cue-changes.ts';
import { createSubtitleFile, subtitleFailure } from './subtitle-file.ts';

const FILE = '1\n00:00:01,000 --> 00:00:02,000\nDawn\n\n2\n00:00:03,000 --> 00:00:04,000\nFog\n';

async function open(content = FILE, duration?: number) {
  const stored = { content, writes: 0, refusals: [] as unknown[] };
  const identity = () => `sha of ${stored.content}`;
  const isReadOnly = () => false;
  const file = createTextFile({
    isReadOnly,
    failureText: subtitleFailure,
    read: async () => ({ content: stored.content, sha256: identity() }),
    async write(next, expected) {
      // A queued refusal is used up by one write and stores nothing.
      const refusal = stored.refusals.shift();
      if (refusal) throw refusal;
      if (expected !== identity()) throw failure('file_content_changed');
      Object.assign(stored, { content: next, writes: stored.writes + 1 });
    },
  });
  const cues = createSubtitleFile({ file, isReadOnly, duration: () => duration });
  await file.open();
  const texts = () => cues.state.getState().document!.cues.map(({ text }) => text);
  const edit = (index: number, field: object, value: string) => {
    const cueId = cues.state.getState().document!.cues[index]!.id;
    // If a field is still open, begin commits it first, and does nothing where that fails. After a
    // refused edit a test must cancel, or type would go on in the old field.
    cues.begin({ cueId, field: 'text', value: '', ...field });
    cues.type(value);
    return cues.commit();
  };
  return {
    stored,
    file,
    cues,
    texts,
    write: (value: string, index = 0) => edit(index, {}, value),
    time: (value: string) => edit(1, { field: 'endTime', part: 'milliseconds' }, value),
  };
}

test('quick changes are written one after the other, each on what the one before has left', async () => {
  const { stored, cues, write } = await open(`\uFEFF${FILE}`);
  assert.ok(write('Dusk\r\nover the quay'));
  assert.ok(write('Rain', 1));
  // The same words again give the same text, so the commit stores nothing: two writes for three
  // edits.
  assert.ok(write('Rain', 1));
  await cues.settle();
  const expected = FILE.replace('Dawn', 'Dusk\nover the quay').replace('Fog', 'Rain');
  assert.deepEqual([stored.content, stored.writes], [`\uFEFF${expected}`, 2]);
  assert.equal(cues.isUnsettled(), false);
});

test('what can’t stand leaves the field open, and the file as it is', async () => {
  const { stored, cues, time, write } = await open(FILE, 4.4995);
  assert.equal(time('12a'), false);
  assert.deepEqual(cues.state.getState().fault, finding('subtitle_time_not_whole'));
  assert.equal(cues.state.getState().edit?.value, '12a');
  cues.cancel();
  // 4 s and 501 ms make 4.501, but with the tolerance of 0.001 the film reaches only to 4.5005.
  // The 500 below give 4.5, which is past 4.4995 and still passes.
  assert.equal(time('501'), false);
  cues.cancel();
  assert.equal(write(' '), false);
  cues.cancel();
  assert.ok(time('500'));
  await cues.settle();
  assert.equal(stored.writes, 1);
});

test('subtitles that go on after the end of their film can be changed, and shortened step by step', async () => {
  const { stored, cues, time, write } = await open(FILE.replace('04,000', '09,000'), 1.5);
  assert.ok(write('Dusk'));
  // Both cues end after the film. Only an end that moves later is refused: 9.001 comes after 9,
  // while 5 passes although it is beyond 1.5 too.
  assert.equal(time('1'), false);
  cues.cancel();
  const { id } = cues.state.getState().document!.cues[1]!;
  cues.begin({ cueId: id, field: 'endTime', part: 'seconds', value: '09' });
  cues.type('5');
  assert.ok(cues.commit());
  await cues.settle();
  assert.match(stored.content, /Dusk[\s\S]*05,000\nFog/);
});

test('a refused write keeps the change, and the next one takes it along', async () => {
  const { stored, file, cues, texts, write } = await open();
  stored.refusals.push(failure('canvas_basis_changed'));
  write('Dusk');
  await file.follow();
  // This change is built on the document in memory, which has Dusk although its write was refused,
  // so one text brings both.
  write('Rain', 1);
  assert.deepEqual(texts(), ['Dusk', 'Rain']);
  await cues.settle();
  assert.equal(stored.content, FILE.replace('Dawn', 'Dusk').replace('Fog', 'Rain'));
  assert.equal(file.state.getState().message, null);
});

test('a file that somebody else has written is not written over, and the change is not lost', async () => {
  const { stored, file, cues, texts, write } = await open();
  stored.content = FILE.replace('Fog', 'Snow');
  write('Dusk');
  // The commit before went through, as it compares nothing with the store; the write is what finds
  // the other content.
  await assert.rejects(cues.settle());
  await file.follow();
  assert.equal(stored.content, FILE.replace('Fog', 'Snow'));
  assert.equal(
    file.state.getState().message,
    '字幕已被其他操作修改。你的更改仍保留，请重新打开并核对后保存。',
  );
  let aside = '';
  await file.open(() => {
    aside = file.state.getState().draft;
  });
  assert.deepEqual([aside, texts()], [FILE.replace('Dawn', 'Dusk'), ['Dawn', 'Snow']]);
});

test('half a sentence is a draft of the file: a change from elsewhere leaves it, and giving up takes it back', async () => {
  const { stored, file, cues } = await open(FILE.replaceAll('\n', '\r\n'));
  const begin = () => {
    const cueId = cues.state.getState().document!.cues[0]!.id;
    cues.begin({ cueId, field: 'text', value: 'Dawn' });
  };
  begin();
  cues.type('Dawn over');
  assert.match(file.state.getState().draft, /Dawn over/);
  // Serialized cues have \n where this file has \r\n. So cancel puts back the draft from before
  // the typing; one serialized anew would differ from the file and leave it dirty.
  cues.cancel();
  assert.deepEqual([file.state.getState().isDirty, stored.writes], [false, 0]);
  begin();
  cues.type('');
  cues.type('Dusk');
  stored.content = stored.content.replace('Fog', 'Rain');
  await file.follow();
  assert.equal(cues.state.getState().edit?.value, 'Dusk');
  assert.ok(cues.commit());
  await assert.rejects(cues.settle());
  assert.match(stored.content, /Dawn[\s\S]*Rain/);
  assert.match(file.state.getState().draft, /Dusk/);
});

test('whoever clears a line to write it anew keeps the field, also in a file of another program', async () => {
  const { stored, cues } = await open(FILE.replaceAll('\n', '\r\n'));
  const cueId = cues.state.getState().document!.cues[0]!.id;
  cues.begin({ cueId, field: 'text', value: 'Dawn' });
  // At '' the cue is left out of the draft, which then holds only Fog. That draft must not be
  // parsed again: it would close the field and lose the cue.
  for (const value of ['D', '', 'Dusk']) cues.type(value);
  assert.equal(cues.state.getState().edit?.value, 'Dusk');
  assert.ok(cues.commit());
  await cues.settle();
  assert.match(stored.content, /Dusk/);
});

test('after the words of one cue come those of the next; one that gets no words is gone again', async () => {
  const { stored, cues, texts } = await open(FILE, 4);
  const ids = () => cues.state.getState().document!.cues.map(({ id }) => id);
  cues.begin({ cueId: ids()[0]!, field: 'text', value: 'Dawn' });
  cues.goOn();
  assert.deepEqual(cues.state.getState().edit, { cueId: ids()[1], field: 'text', value: 'Fog' });
  cues.goOn();
  assert.deepEqual([texts(), cues.state.getState().edit?.value], [['Dawn', 'Fog', ''], '']);
  // Without words this commit is a cancel: the document from before the adding comes back.
  assert.ok(cues.commit());
  await cues.settle();
  assert.deepEqual(
    [texts(), stored.content],
    [['Dawn', 'Fog'], FILE],
    'the time of the last one is whole again',
  );

  cues.addAfter(ids()[0]!);
  cues.type('Gulls');
  assert.ok(cues.commit());
  // The places shift with each step, so the ids are looked up anew. After the split the cues are
  // Da, wn, Gulls and Fog: number 2 is Gulls, which takes in Fog, and number 0 is Da, which goes.
  // Two of the four letters of Dawn cut its second in half, at 1.5.
  cues.change(ids()[0]!, splitAt(2));
  cues.change(ids()[2]!, joinedWithNext);
  cues.change(ids()[0]!, deleted);
  await cues.settle();
  const timed = (start: string, end: string) => `00:00:0${start} --> 00:00:0${end}`;
  assert.equal(
    stored.content,
    `1\n${timed('1,500', '2,000')}\nwn\n\n2\n${timed('2,000', '4,000')}\nGulls\nFog\n`,
  );
  cues.change(ids()[0]!, deleted);
  cues.change(ids()[0]!, deleted);
  assert.deepEqual(texts(), ['Gulls\nFog'], 'the last one stays');
});
