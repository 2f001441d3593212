/** The page that draws the assistant's cursor. It runs its own script alone, and reaches nothing. */
import {
  BROWSER_CURSOR_ARROW_PATH,
  BROWSER_CURSOR_EASING,
  BROWSER_CURSOR_FADE_MS,
  BROWSER_CURSOR_FILL,
  BROWSER_CURSOR_HOTSPOT,
  BROWSER_CURSOR_RIPPLE_DIAMETER_PX,
  BROWSER_CURSOR_RIPPLE_MS,
  BROWSER_CURSOR_SIZE_PX,
} from '../../../window-contract/browser/inAppBrowserCursor.ts';
import { USER_TAKEOVER_POLICY } from '../../../window-contract/browser/userTakeoverPolicy.ts';
import { type InlineDocument, inlineDocument } from '../../shared/views/inlineDocument.ts';

const RIPPLE = BROWSER_CURSOR_RIPPLE_DIAMETER_PX;

const style = `
html,body{margin:0;height:100%;overflow:hidden;background:transparent;cursor:none;user-select:none}
body{font:500 13px/20px system-ui,"PingFang SC","Noto Sans CJK SC",sans-serif;pointer-events:none}
body.shield{pointer-events:auto;cursor:default}
#arrow,#label,#bubble,#badge,#ripple{position:absolute;left:0;top:0;opacity:0;transition:opacity ${BROWSER_CURSOR_FADE_MS}ms}
.on{opacity:1!important}
#arrow{width:${BROWSER_CURSOR_SIZE_PX}px;height:${BROWSER_CURSOR_SIZE_PX}px;filter:drop-shadow(0 1px 2px rgb(0 0 0/.35))}
#arrow svg{display:block;transform-origin:5px 4px;transition:transform 90ms}
#arrow.dip svg{transform:scale(.86)}
#label,#bubble{padding:2px 10px;border-radius:6px;background:${BROWSER_CURSOR_FILL};color:#fff;white-space:nowrap;box-shadow:0 2px 8px rgb(0 0 0/.25)}
#label{box-sizing:border-box;max-width:260px;overflow:hidden;text-overflow:ellipsis}
#bubble i{display:inline-block;width:4px;height:4px;margin-left:4px;border-radius:2px;background:#fff;animation:hop 900ms infinite}
#bubble i:nth-child(3){animation-delay:150ms}#bubble i:nth-child(4){animation-delay:300ms}
#badge{display:grid;place-items:center;width:32px;height:32px;border-radius:16px;background:${BROWSER_CURSOR_FILL};box-shadow:0 2px 8px rgb(0 0 0/.25)}
#ripple{width:${RIPPLE}px;height:${RIPPLE}px;margin:${-RIPPLE / 2}px 0 0 ${-RIPPLE / 2}px;border-radius:50%;box-sizing:border-box;border:3px solid ${BROWSER_CURSOR_FILL};transition:none}
@keyframes hop{40%{transform:translateY(-4px)}}
@media (prefers-reduced-motion:reduce){#bubble i{animation:none}}
`;

/** As it is drawn over pages and over the desktop. */
export const CURSOR_ARROW = `<svg width="${BROWSER_CURSOR_SIZE_PX}" height="${BROWSER_CURSOR_SIZE_PX}" viewBox="0 0 24 24"><path d="${BROWSER_CURSOR_ARROW_PATH}" fill="${BROWSER_CURSOR_FILL}" stroke="#fff" stroke-width="1.6" stroke-linejoin="round"/></svg>`;

const body = `<div id="ripple"></div><div id="arrow">${CURSOR_ARROW}</div><div id="label"></div><div id="bubble"><span></span><i></i><i></i><i></i></div><div id="badge"><svg width="16" height="16" viewBox="0 0 16 16" fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"><path d="M4 6l4 4 4-4"/></svg></div>`;

const script = `(() => {
  const bridge = window.veskBrowserOverlay;
  const part = id => document.getElementById(id);
  const [arrow, label, bubble, badge, ripple] = ['arrow', 'label', 'bubble', 'badge', 'ripple'].map(part);
  const isStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches;
  document.body.setAttribute('aria-hidden', 'true');
  let waits = [];
  const later = (ms, work) => waits.push(setTimeout(work, ms));
  const show = (element, isOn) => element.classList.toggle('on', isOn);
  /** Also what has begun: the wait that would have ended it is gone. */
  function cancel() {
    waits.forEach(clearTimeout);
    waits = [];
    for (const element of [bubble, badge, ripple]) show(element, false);
    ripple.getAnimations().forEach(one => one.cancel());
    arrow.classList.remove('dip');
  }
  const at = (element, x, y) => { element.style.transform = 'translate(' + x + 'px,' + y + 'px)'; };
  let placed = null;
  function place(x, y, moveMs) {
    placed = [x, y];
    for (const element of [arrow, label]) {
      element.style.transition = 'opacity ${BROWSER_CURSOR_FADE_MS}ms' +
        (moveMs > 0 && !isStill() ? ',transform ' + moveMs + 'ms ${BROWSER_CURSOR_EASING}' : '');
    }
    at(arrow, x - ${BROWSER_CURSOR_HOTSPOT.x}, y - ${BROWSER_CURSOR_HOTSPOT.y});
    const width = label.offsetWidth, right = innerWidth - 8;
    at(label, Math.max(8, Math.min(x + 14, right - width)), y + 46 > innerHeight ? y - 34 : y + 18);
    show(arrow, true);
  }
  const say = text => { label.textContent = text || ''; show(label, Boolean(text)); };
  function clear() {
    cancel();
    placed = null;
    for (const element of [arrow, label]) show(element, false);
  }
  function click({ x, y }) {
    at(ripple, x, y);
    show(ripple, true);
    const still = isStill();
    if (!still) {
      const move = 'translate(' + x + 'px,' + y + 'px) ';
      ripple.animate([{ transform: move + 'scale(.2)', opacity: .9 }, { transform: move + 'scale(1)', opacity: 0 }], { duration: ${BROWSER_CURSOR_RIPPLE_MS}, easing: 'ease-out' });
      arrow.classList.add('dip');
      later(180, () => arrow.classList.remove('dip'));
    }
    later(${BROWSER_CURSOR_RIPPLE_MS} + (still ? 250 : 0), () => show(ripple, false));
  }
  function type({ x, y, rect, typing, holdMs }) {
    bubble.firstElementChild.textContent = typing;
    const left = rect ? rect.x + rect.width + 8 : x + 16;
    const top = rect ? Math.max(rect.y, rect.y + rect.height / 2 - 12) : y - 12;
    at(bubble, Math.max(8, Math.min(left, innerWidth - bubble.offsetWidth - 8)), top);
    show(bubble, true);
    later(Math.max(400, holdMs), () => show(bubble, false));
  }
  function scroll({ direction, holdMs }) {
    const [w, h] = [innerWidth, innerHeight];
    const places = { up: [w / 2 - 16, 10, 180], down: [w / 2 - 16, h - 42, 0], left: [10, h / 2 - 16, 90], right: [w - 42, h / 2 - 16, -90] };
    const [x, y, turn] = places[direction] || places.down;
    badge.style.transform = 'translate(' + x + 'px,' + y + 'px) rotate(' + turn + 'deg)';
    show(badge, true);
    later(Math.max(300, holdMs), () => show(badge, false));
  }
  const effects = { click, type, scroll };
  bridge.onCommand(command => {
    if (!command) return;
    if (command.type === 'shield') document.body.classList.toggle('shield', command.on === true);
    else if (command.type === 'clear') clear();
    else if (command.type === 'rest' || command.type === 'cursor') {
      cancel();
      say(command.label);
      place(command.x, command.y, command.type === 'cursor' ? command.moveMs : 0);
      const effect = command.type === 'cursor' && effects[command.kind];
      if (effect) later(isStill() ? 0 : command.moveMs, () => effect(command));
    }
  });
  // The window gets its size while the first picture is on its way.
  addEventListener('resize', () => placed && place(...placed, 0));
  let told = 0;
  const tell = kind => event => bridge.pointer(event.clientX, event.clientY, kind);
  addEventListener('pointermove', event => {
    if (event.timeStamp - told < ${USER_TAKEOVER_POLICY.hoverThrottleMs}) return;
    told = event.timeStamp;
    tell('move')(event);
  });
  addEventListener('pointerdown', event => { event.preventDefault(); tell('down')(event); });
  addEventListener('wheel', tell('wheel'), { passive: true });
  addEventListener('contextmenu', event => event.preventDefault());
  document.documentElement.addEventListener('pointerleave', tell('leave'));
})();`;

let made: InlineDocument | null = null;
export function inAppBrowserOverlayDocument(): InlineDocument {
  made ??= inlineDocument({ title: 'VeskBrell', body, style, script });
  return made;
}
