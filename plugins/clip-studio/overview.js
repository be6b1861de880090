// Stands where no clip editor is installed: lists the clips, tells where an editor goes, and keeps the project as it is.
const CHANNEL = 'fabrio.clip-editor.v1';
const TEXTS = {
  zh: {
    title: '这里可以放置您的剪辑器',
    how: '请将剪辑器页面放入项目文件夹旁的 .quillion/plugins/clip-studio，然后重新打开剪辑台。素材与字幕已保留在下面的时间线上，也可以从画布导出。',
    empty: '时间线上还没有素材。',
  },
  en: {
    title: 'Your clip editor goes here',
    how: 'Put its page into .quillion/plugins/clip-studio beside your projects, and open this again. Your clips and captions are kept on the timeline below.',
    empty: 'There is nothing on the timeline yet.',
  },
};

let sessionId = '';
let project = {};

const send = (message) => parent.postMessage({ channel: CHANNEL, sessionId, ...message }, '*');
const report = (reason, more) => send({ type: 'editor.state', project, reason, dirty: false, ...more });

function show(language) {
  const texts = TEXTS[String(language).startsWith('zh') ? 'zh' : 'en'];
  document.querySelector('h1').textContent = texts.title;
  document.querySelector('#how').textContent = texts.how;
  const names = new Map((project.mediaLibrary?.items ?? []).map(({ id, name }) => [id, name]));
  const clips = (project.timeline?.tracks ?? []).flatMap((track) =>
    (track.clips ?? []).map((clip) => ({ ...clip, text: names.get(clip.mediaId) ?? clip.id })),
  );
  const all = [...clips, ...(project.textClips ?? [])].sort((one, other) => one.startTime - other.startTime);
  const seconds = (value) => `${Number(value).toFixed(1)} s`;
  const rows = all.map(({ text, startTime, duration }) => [text, seconds(startTime), seconds(duration)]);
  document.querySelector('table').replaceChildren(
    ...(rows.length > 0 ? rows : [[texts.empty]]).map((cells) => {
      const row = document.createElement('tr');
      row.append(...cells.map((text) => Object.assign(document.createElement('td'), { textContent: text })));
      return row;
    }),
  );
}

addEventListener('message', ({ source, data }) => {
  if (source !== parent || data?.channel !== CHANNEL) return;
  if (data.type === 'host.init') {
    ({ sessionId, project } = data);
    show(data.language);
    report('host.init');
  } else if (data.sessionId !== sessionId) {
    return;
  } else if (data.type === 'host.asset') {
    send({ type: 'editor.asset-result', mediaId: data.mediaId, ok: true });
  } else if (data.type === 'host.persistence-request') {
    const { requestId } = data;
    report('host.persistence', { requestId });
    send({ type: 'editor.persistence-ready', requestId, ok: true });
  } else if (data.type === 'host.call') {
    const isRead = data.method === 'project.get';
    const answer = isRead
      ? { ok: true, result: project }
      : { ok: false, error: 'No clip editor is installed.' };
    send({ type: 'editor.result', callId: data.callId, ...answer });
  }
});
show(navigator.language);
send({ type: 'editor.ready' });
