/*
 * Builds work folders of recognitions in a temporary directory, some below a project and some
 * below the voice library, and runs the clearing once over both. Each folder begins with a marker
 * and differs in its files and recorded listeners, which decide whether the marker survives.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createProjectFileStorage } from '../../../files/project-file-storage.ts';
import { clearLostRecognitions, hasMarker, recordListeners, voiceStaging } from './work-files.ts';

test('a recognition whose listener is gone without a word may begin again, and no other', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-lost-'));
  t.after(() => rmSync(root, { recursive: true }));
  const voices = join(root, 'voices');
  const places = { film: join(root, 'projects', 'film', 'staging'), voices: voiceStaging(voices) };
  const place = async (name: keyof typeof places, key: string, files: object, listeners: number[]) => {
    const workDir = join(places[name], `audio-transcription-${key}`);
    mkdirSync(workDir, { recursive: true });
    for (const [file, text] of Object.entries({ 'started.json': '{}', ...files })) {
      writeFileSync(join(workDir, file), text);
    }
    await recordListeners(workDir, listeners);
    return workDir;
  };
  // Nobody listens to these. The transcript of b breaks off in the middle of its JSON, so it
  // counts as none.
  const lost = [
    await place('film', 'a', {}, []),
    await place('film', 'b', { 'transcript.json': '{"segm' }, []),
    await place('voices', 'c', { 'speech.wav': 'x' }, []),
  ];
  // Each has one reason to stay: a running listener (this very process), a transcript that parses,
  // or a result.
  const kept = [
    await place('film', 'd', {}, [process.pid]),
    await place('film', 'e', { 'transcript.json': '{}' }, []),
    await place('film', 'f', { 'result-ref.json': '{}' }, []),
  ];
  await clearLostRecognitions(
    createProjectFileStorage(root, { projectsRoot: join(root, 'projects') }),
    voices,
  );
  assert.deepEqual([lost.some(hasMarker), kept.every(hasMarker)], [false, true]);
  // The sound goes along with the marker, while the list of listeners is left.
  assert.deepEqual(readdirSync(lost[2]!), ['listeners.json']);
});
