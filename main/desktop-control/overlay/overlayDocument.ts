/** The page over a display: a line that says what the assistant does, and its cursor. It reads nothing and reaches nothing. */
import {
  BROWSER_CURSOR_EASING,
  BROWSER_CURSOR_FADE_MS,
  BROWSER_CURSOR_FILL,
  BROWSER_CURSOR_HOTSPOT,
  BROWSER_CURSOR_RIPPLE_DIAMETER_PX,
  BROWSER_CURSOR_RIPPLE_MS,
  BROWSER_CURSOR_SIZE_PX,
} from '../../../window-contract/browser/inAppBrowserCursor.ts';
import { CURSOR_ARROW } from '../../browser/agent/overlayDocument.ts';
import { type InlineDocument, inlineDocument } from '../../shared/views/inlineDocument.ts';

const FADE = `${BROWSER_CURSOR_FADE_MS}ms`;
const RIPPLE = BROWSER_CURSOR_RIPPLE_DIAMETER_PX;

const style = `
html,body{margin:0;height:100%;overflow:hidden;background:transparent;pointer-events:none;user-select:none}
body{font:13px system-ui,"PingFang SC","Noto Sans CJK SC",sans-serif}
#banner{position:absolute;left:50%;top:0;box-sizing:border-box;max-width:min(560px,90%);display:flex;align-items:center;gap:8px;padding:7px 14px;border-radius:999px;background:rgb(24 28 32/.88);color:#fff;font-weight:600;box-shadow:0 4px 16px rgb(0 0 0/.3);opacity:0;transform:translate(-50%,-6px);transition:opacity ${FADE},transform ${FADE}}
#banner.on{opacity:1;transform:translate(-50%,0)}
#banner span{overflow:hidden;text-overflow:ellipsis;white-space:nowrap}
#dot{flex:none;width:8px;height:8px;border-radius:4px;background:#35c46a}
#dot.pulse{animation:pulse 1.4s infinite}
#arrow{position:absolute;left:0;top:0;width:${BROWSER_CURSOR_SIZE_PX}px;height:${BROWSER_CURSOR_SIZE_PX}px;opacity:0;filter:drop-shadow(0 1px 2px rgb(0 0 0/.35))}
#arrow.on{opacity:1}
#ripple{position:absolute;left:0;top:0;width:${RIPPLE}px;height:${RIPPLE}px;margin:${-RIPPLE / 2}px 0 0 ${-RIPPLE / 2}px;box-sizing:border-box;border:3px solid ${BROWSER_CURSOR_FILL};border-radius:50%;opacity:0}
#ripple.ring{opacity:.8}
#ripple.wave{animation:wave ${BROWSER_CURSOR_RIPPLE_MS}ms ease-out}
@keyframes pulse{50%{opacity:.35}}
@keyframes wave{from{scale:0;opacity:.9}to{scale:1;opacity:0}}
@media (prefers-reduced-motion:reduce){#dot.pulse{animation:none}#banner,#arrow{transition:none!important}}
`;

const body = `<div id="banner"><i id="dot"></i><span></span></div><div id="ripple"></div><div id="arrow">${CURSOR_ARROW}</div>`;

const script = `(() => {
  const [banner, dot, ripple, arrow] = ['banner', 'dot', 'ripple', 'arrow'].map(id => document.getElementById(id));
  const words = banner.querySelector('span');
  document.body.setAttribute('aria-hidden', 'true');
  const count = value => (typeof value === 'number' && value >= 0 ? value : 0);
  const place = value => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
  let timer = 0;
  function reset() {
    clearTimeout(timer);
    ripple.className = '';
  }
  window.veskBrowserOverlay.onCommand(command => {
    if (typeof command !== 'object' || command === null) return;
    const still = matchMedia('(prefers-reduced-motion: reduce)').matches;
    if (command.type === 'clear') {
      reset();
      banner.classList.remove('on');
      arrow.classList.remove('on');
      words.textContent = '';
    } else if (command.type === 'banner') {
      words.textContent = typeof command.text === 'string' ? command.text : '';
      banner.style.top = count(command.top) + 'px';
      dot.classList.toggle('pulse', command.pulse === true && !still);
      banner.classList.add('on');
    } else if (command.type === 'cursor') {
      const [x, y] = [place(command.x), place(command.y)];
      const moveMs = still ? 0 : count(command.moveMs);
      reset();
      arrow.style.transition = 'opacity ${FADE} ease-out' + (moveMs > 0 ? ',transform ' + moveMs + 'ms ${BROWSER_CURSOR_EASING}' : '');
      arrow.style.transform = 'translate(' + (x - ${BROWSER_CURSOR_HOTSPOT.x}) + 'px,' + (y - ${BROWSER_CURSOR_HOTSPOT.y}) + 'px)';
      arrow.classList.add('on');
      if (command.kind !== 'click') return;
      timer = setTimeout(() => {
        ripple.style.translate = x + 'px ' + y + 'px';
        void ripple.offsetWidth;
        ripple.className = still ? 'ring' : 'wave';
        timer = setTimeout(reset, ${BROWSER_CURSOR_RIPPLE_MS} + (still ? 250 : 0));
      }, moveMs);
    }
  });
})();`;

let made: InlineDocument | null = null;
export function desktopControlOverlayDocument(): InlineDocument {
  made ??= inlineDocument({ title: 'VeskBrell', body, style, script });
  return made;
}
