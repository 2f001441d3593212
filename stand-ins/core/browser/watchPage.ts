export const watchPage = `<!doctype html><meta charset="utf-8"><title>Watching VeskBrell's browser</title>
<style>body{margin:0;font:14px/20px system-ui;background:#18181b;color:#eee}nav{display:flex;gap:4px;padding:8px}
button{padding:4px 10px;border:0;border-radius:6px;background:#2b2b30;color:inherit;font:inherit}button[aria-current]{background:#187b92}
img{display:block;max-width:100%;margin:0 auto;cursor:default}p{padding:24px}</style>
<nav></nav><p>Nothing to see yet. Remote control must be on, and a page open in the browser.</p><img hidden alt="">
<script>
const [nav, note, picture] = ['nav', 'p', 'img'].map(name => document.querySelector(name));
const headers = { 'x-watch': '1', 'content-type': 'application/json' };
const act = body => fetch('/watch/act', { method: 'POST', headers, body: JSON.stringify(body) });
let tabId = null;
async function look() {
  try {
    const { tabs, frame } = await (await fetch('/watch/state', { headers })).json();
    nav.replaceChildren(...tabs.map(tab => {
      const button = document.createElement('button');
      button.textContent = tab.title || tab.url || 'New tab';
      if (tab.active) { button.setAttribute('aria-current', 'true'); tabId = tab.tabId; }
      button.onclick = () => act({ kind: 'tab.activate', tabId: tab.tabId });
      return button;
    }));
    picture.hidden = !frame;
    note.hidden = Boolean(frame);
    if (frame) picture.src = 'data:image/jpeg;base64,' + frame.data;
  } catch {}
  setTimeout(look, 150);
}
look();
const input = events => tabId && act({ kind: 'input', tabId, events });
const at = event => { const box = picture.getBoundingClientRect(); return { x: (event.clientX - box.x) / box.width, y: (event.clientY - box.y) / box.height }; };
picture.onclick = event => input(['move', 'down', 'up'].map(type => ({ kind: 'pointer', type, ...at(event) })));
picture.onwheel = event => input([{ kind: 'wheel', ...at(event), deltaX: event.deltaX, deltaY: event.deltaY }]);
addEventListener('keydown', event => {
  if (event.ctrlKey || event.metaKey) return;
  event.preventDefault();
  input(['down', 'up'].map(type => ({ kind: 'key', type, key: event.key })));
});
</script>`;
