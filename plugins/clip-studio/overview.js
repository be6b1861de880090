// Stands where no clip editor is installed: lists the clips, has them exported as one film, tells where an editor goes, and
// keeps the project as it is.
const CHANNEL = 'fabrio.clip-editor.v1';
const TEXTS = {
  zh: {
    title: '剪辑台',
    film: '导出影片',
    how: '片段按这里的顺序连成一部影片，导出后放在画布上。想逐帧剪辑，可以把您自己的剪辑器放入项目文件夹旁的 .quillion/plugins/clip-studio。',
    empty: '时间线上还没有素材。在画布上点视频、图片或声音卡片右侧的“+”，选择“剪辑台”，它就会排到这里。',
  },
  en: {
    title: 'Clip editor',
    film: 'Export film',
    how: 'These clips become one film, in this order, which is put on the canvas. To cut frame by frame, put an editor of your own into .quillion/plugins/clip-studio beside your projects.',
    empty:
      'There is nothing on the timeline yet. On the canvas, press “+” beside a film, picture or sound and choose “Clip editor” to add it here.',
  },
};

/**
 * Both are replaced by each host.init; later messages count only if they carry this session.
 */
let sessionId = '';
let project = {};
/** Of the film that is being made. */
let requestId = '';
const button = document.querySelector('button');

const send = (message) => parent.postMessage({ channel: CHANNEL, sessionId, ...message }, '*');
/**
 * The project goes back as it was received and dirty is false, since nothing here edits it.
 */
const report = (reason, more) => send({ type: 'editor.state', project, reason, dirty: false, ...more });

button.addEventListener('click', () => {
  // Sizes and rate that the settings leave out fall back to 1920 by 1080 at 24.
  const { width = 1920, height = 1080, frameRate: fps = 24 } = project.settings ?? {};
  // A page without an origin has no other way to such an id.
  const address = URL.createObjectURL(new Blob());
  // Only the text of the address is needed: it ends in a UUID of 36 characters. The empty blob can
  // be released at once.
  URL.revokeObjectURL(address);
  requestId = address.slice(-36);
  // Stays disabled until the result for this very request arrives, so a second export can't start
  // meanwhile.
  button.disabled = true;
  send({ type: 'editor.export', requestId, request: { format: 'mp4', width, height, fps } });
});

function show(language) {
  // 'zh-CN' and other tags that start with zh get the Chinese texts, and anything else, even
  // undefined, the English ones.
  const texts = TEXTS[String(language).startsWith('zh') ? 'zh' : 'en'];
  document.querySelector('h1').textContent = texts.title;
  document.querySelector('#how').textContent = texts.how;
  button.textContent = texts.film;
  // Clips refer to media by id; one without an entry in the library is listed under its own id.
  const names = new Map((project.mediaLibrary?.items ?? []).map(({ id, name }) => [id, name]));
  const clips = (project.timeline?.tracks ?? []).flatMap((track) =>
    (track.clips ?? []).map((clip) => ({ ...clip, text: names.get(clip.mediaId) ?? clip.id })),
  );
  // Clips of all tracks and text clips are mixed into one order by start. The sort works on a new
  // array, so the project keeps its own order.
  const all = [...clips, ...(project.textClips ?? [])].sort((one, other) => one.startTime - other.startTime);
  const seconds = (value) => `${Number(value).toFixed(1)} s`;
  const rows = all.map(({ text, startTime, duration }) => [text, seconds(startTime), seconds(duration)]);
  button.hidden = rows.length === 0;
  document.querySelector('table').replaceChildren(
    ...(rows.length > 0 ? rows : [[texts.empty]]).map((cells) => {
      const row = document.createElement('tr');
      // Names are set as text, so markup in them is shown and not interpreted.
      row.append(...cells.map((text) => Object.assign(document.createElement('td'), { textContent: text })));
      return row;
    }),
  );
}

addEventListener('message', ({ source, data }) => {
  if (source !== parent || data?.channel !== CHANNEL) return;
  if (data.type === 'host.init') {
    // The parentheses are needed, or the brace would open a block instead of an assignment. This
    // case stands before the session check because it is what sets the session.
    ({ sessionId, project } = data);
    show(data.language);
    report('host.init');
  } else if (data.sessionId !== sessionId) {
    return;
  } else if (data.type === 'host.export-result') {
    // A late answer to another request leaves the button as it is.
    if (data.requestId === requestId) button.disabled = false;
  } else if (data.type === 'host.asset') {
    // Acknowledges the media without storing it, so the host isn't left waiting.
    send({ type: 'editor.asset-result', mediaId: data.mediaId, ok: true });
  } else if (data.type === 'host.persistence-request') {
    const { requestId: asked } = data;
    // The state goes out before the word that it is ready, and both carry the id the host asked
    // with.
    report('host.persistence', { requestId: asked });
    send({ type: 'editor.persistence-ready', requestId: asked, ok: true });
  } else if (data.type === 'host.call') {
    // Reading the project is the one call that succeeds; others get an error under the same
    // callId.
    const isRead = data.method === 'project.get';
    const answer = isRead
      ? { ok: true, result: project }
      : { ok: false, error: 'No clip editor is installed.' };
    send({ type: 'editor.result', callId: data.callId, ...answer });
  }
});
// Until the host answers, the page shows the empty hint in the browser's language. Ready is sent
// last, when the listener already stands to receive host.init.
show(navigator.language);
send({ type: 'editor.ready' });
