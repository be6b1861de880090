// A clip editor that speaks the messages of plugins/clip-studio/README.md. Tests edit with it through `editor`, and have it do
// wrong what a program of others may do wrong: `editor.faults`.
const CHANNEL = 'fabrio.clip-editor.v1';
/** Like a real one, it tells of an edit a little later. */
const REPORT_MS = 400;

/**
 * The one state that the message handlers below and the tests share; handlers change it in place.
 */
const editor = {
  sessionId: '',
  project: null,
  files: new Map(),
  exports: [],
  /** The number of projects that it was given. */
  loads: 0,
  preview: { playheadSec: 0, playbackState: 'paused' },
  faults: { silent: false, withoutState: false, refuses: false },

  /** What is done while the host has asked for the state waits until it may go on. */
  waiting: null,

  /** Changes the project as a user would. */
  edit(change) {
    // Held back without drawing or reporting, until `host.persistence-release` plays the changes
    // in their order.
    if (this.waiting) {
      this.waiting.push(change);
      return;
    }
    change(this.project);
    draw();
    // Each edit starts the delay anew: two edits 100 ms apart give one report, 400 ms after the
    // second.
    clearTimeout(this.timer);
    this.timer = setTimeout(() => report('user.edit'), REPORT_MS);
  },
  // The index counts through all tracks in a row: if the first track has two clips, 2 is the first
  // clip of the second.
  moveClip(index, startTime) {
    this.edit(({ timeline }) => {
      clipsOf(timeline)[index].startTime = startTime;
    });
  },
  clips: () => clipsOf(editor.project.timeline).map(({ id, startTime }) => ({ id, startTime })),

  async addPicture(mediaId, name) {
    const surface = Object.assign(document.createElement('canvas'), { width: 64, height: 36 });
    surface.getContext('2d').fillRect(0, 0, 64, 36);
    const blob = await new Promise((resolve) => surface.toBlob(resolve, 'image/png'));
    this.edit(({ mediaLibrary }) => {
      mediaLibrary.items.push({ id: mediaId, name, type: 'image', isPlaceholder: true, metadata: {} });
    });
    // Goes out at once, so the host has the picture before the delayed report names its item.
    send({ type: 'editor.asset', mediaId, name, mediaType: 'image', blob });
  },
  export(format) {
    // Browsers offer `crypto.randomUUID` only in secure contexts, hence the fallback.
    const requestId = crypto.randomUUID?.() ?? randomUUID();
    const request = { format, width: 320, height: 180, fps: 10 };
    send({ type: 'editor.export', requestId, request });
    return requestId;
  },
  send,
};
window.editor = editor;

const clipsOf = ({ tracks }) => tracks.flatMap(({ clips }) => clips);

function randomUUID() {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  // Sets the marks of a version 4 UUID: 0xab becomes 0x4b here, and 0xff becomes 0xbf in byte 8.
  bytes[6] = (bytes[6] & 15) | 64;
  bytes[8] = (bytes[8] & 63) | 128;
  const text = [...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  return text.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

function send(message) {
  parent.postMessage({ channel: CHANNEL, sessionId: editor.sessionId, ...message }, '*');
}

function report(reason, more) {
  // This report carries the present project, so a delayed one still pending would only repeat it.
  clearTimeout(editor.timer);
  send({ type: 'editor.state', project: editor.project, reason, dirty: reason === 'user.edit', ...more });
}

function draw() {
  const lines = editor.clips().map(({ id, startTime }) => `${id}: ${startTime}`);
  document
    .querySelector('ol')
    .replaceChildren(
      ...lines.map((textContent) => Object.assign(document.createElement('li'), { textContent })),
    );
}

const ANSWERS = {
  'host.init'({ sessionId, project }) {
    Object.assign(editor, { sessionId, project, loads: editor.loads + 1 });
    draw();
    report('host.init');
  },
  'host.asset'({ mediaId, name, file }) {
    editor.files.set(mediaId, { name, size: file.size });
    send({ type: 'editor.asset-result', mediaId, ok: true });
  },
  'host.persistence-request'({ requestId }) {
    if (editor.faults.silent) return;
    // A second request before the release keeps the edits that already wait.
    editor.waiting ??= [];
    // The state goes ahead of the word that the editor is ready, both with the same `requestId`.
    if (!editor.faults.withoutState) report('host.persistence', { requestId });
    const ok = !editor.faults.refuses;
    send({ type: 'editor.persistence-ready', requestId, ok, ...(!ok && { error: 'The disk is full.' }) });
  },
  'host.persistence-release'() {
    const edits = editor.waiting ?? [];
    // Must be cleared before the loop: otherwise `edit` would push each change back onto the list
    // being walked, which would never end.
    editor.waiting = null;
    for (const change of edits) editor.edit(change);
  },
  'host.call'({ callId, method, params }) {
    // Unlike a user's edit, this is reported at once, as not dirty, and doesn't wait during a
    // persistence request.
    if (method === 'project.edit') {
      for (const { clipId, toSec } of params.operations) {
        clipsOf(editor.project.timeline).find(({ id }) => id === clipId).startTime = toSec;
      }
      draw();
      report('host.call:project.edit');
    }
    const { preview } = editor;
    if (method === 'project.view') {
      if (params.action === 'seek') preview.playheadSec = params.toSec;
      else preview.playbackState = params.action === 'play' ? 'playing' : 'paused';
    }
    // Read after the change, so that a seek to 3 answers with 3 and "at 3s".
    const { playheadSec } = preview;
    const results = {
      'preview.state': preview,
      'project.view': { ok: true, action: params.action, playheadSec, detail: `at ${playheadSec}s` },
    };
    const isKnown = method in results || method === 'project.edit' || method === 'project.get';
    // Editing and getting a project have no entry in `results`, so both answer with the clips as
    // they now stand.
    const result = results[method] ?? { clips: editor.clips() };
    send({
      type: 'editor.result',
      callId,
      ok: isKnown,
      ...(isKnown ? { result } : { error: `No ${method}` }),
    });
  },
  'host.export-result'(result) {
    editor.exports.push(result);
  },
};

// Only messages from the embedding page on this channel count; a type without a handler is passed
// over in silence.
addEventListener('message', ({ source, data }) => {
  if (source === parent && data?.channel === CHANNEL) ANSWERS[data.type]?.(data);
});
// Sent last, when the listener is in place, so that the host's reply finds it.
send({ type: 'editor.ready' });
