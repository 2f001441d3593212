/** The page of the popover. All of its words come from elsewhere, some from pages of others: they are written as text. */
import { type InlineDocument, inlineDocument } from '../../shared/views/inlineDocument.ts';

const style = `
html,body{margin:0;overflow:hidden;background:transparent}
body{font:13px/18px system-ui,"PingFang SC","Noto Sans CJK SC",sans-serif;color:#22201c}
[hidden]{display:none!important}
#card{box-sizing:border-box;margin:2px;padding:10px 12px;border:1px solid #d8d4cc;border-radius:10px;background:#fff;box-shadow:0 1px 3px rgb(0 0 0/.18)}
#card.status{display:flex;align-items:center;height:36px;padding:0 6px 0 12px;border-radius:18px}
form{display:grid;gap:6px}
.line{overflow:hidden;white-space:nowrap;text-overflow:ellipsis}
.head{display:flex;gap:8px;align-items:baseline;min-width:0}
#summary{min-width:0;font-weight:600}
#context,#file{color:#6c675e;font-size:12px}
#context{flex:none;max-width:40%}
textarea{box-sizing:border-box;width:100%;min-height:56px;max-height:160px;padding:6px 8px;border:1px solid #c9c4ba;border-radius:6px;font:inherit;color:inherit;background:#fff;resize:vertical}
textarea:focus-visible,button:focus-visible{outline:2px solid #0d6f78;outline-offset:1px}
#error{color:#a8321f}
.row{display:flex;justify-content:flex-end;gap:8px}
button{min-height:28px;padding:0 12px;border:1px solid #c9c4ba;border-radius:6px;font:inherit;color:inherit;background:#fff;cursor:pointer}
#submit{border-color:#0d6f78;color:#fff;background:#0d6f78}
#submit:disabled{opacity:.45;cursor:default}
#status{display:flex;flex:1;align-items:center;gap:8px;min-width:0}
#words{flex:1}
#stop{min-height:24px;border:0;color:#0d6f78;background:none}
i{flex:none;width:12px;height:12px;border:2px solid #b8d5d7;border-top-color:#0d6f78;border-radius:50%;animation:turn .9s linear infinite}
@keyframes turn{to{transform:rotate(1turn)}}
@media (prefers-reduced-motion:reduce){i{animation:none}}
@media (prefers-color-scheme:dark){
body{color:#ece9e2}#card,textarea,button{border-color:#4d4a44;background:#262420}#context,#file{color:#a8a298}#error{color:#f0917f}
#submit{border-color:#5bb8bf;color:#12292b;background:#5bb8bf}#stop{color:#5bb8bf;background:none}i{border-color:#3c5456;border-top-color:#5bb8bf}
}
`;

const body = `<div id="card" role="dialog">
<form id="form" hidden><div class="head"><span id="summary" class="line"></span><span id="context" class="line"></span></div>
<span id="file" class="line" hidden></span><textarea id="text" rows="2"></textarea><span id="error" role="alert" hidden></span>
<div class="row"><button type="button" id="cancel"></button><button id="submit"></button></div></form>
<div id="status" hidden><i aria-hidden="true"></i><span id="words" class="line"></span><button type="button" id="stop" hidden></button></div>
</div>`;

const script = `(() => {
  const bridge = window.veskSurfacePopover;
  const [card, form, summary, context, file, text, error, cancel, submit, status, words, stop] =
    ['card','form','summary','context','file','text','error','cancel','submit','status','words','stop']
      .map(id => document.getElementById(id));
  let content = null, nonce = null;
  const measure = () => bridge.resize(Math.ceil(card.getBoundingClientRect().height) + 4);
  const measureSoon = () => requestAnimationFrame(measure);
  const write = (element, words) => { element.textContent = words; element.hidden = words === ''; };
  const judge = () => { submit.disabled = content.submitDisabled || text.value.trim() === ''; };
  const send = () => { if (content && !submit.disabled) bridge.send({ type: 'submit', text: text.value }); };
  bridge.onContent(next => {
    content = next;
    const { mode, labels } = content;
    const isStatus = mode === 'status';
    form.hidden = isStatus;
    status.hidden = !isStatus;
    card.className = isStatus ? 'status' : '';
    card.setAttribute('role', isStatus ? 'status' : 'dialog');
    card.setAttribute('aria-label', labels.dialog);
    summary.textContent = content.summary;
    context.textContent = content.contextLabel;
    write(file, content.fileHint);
    text.setAttribute('aria-label', labels.input);
    text.placeholder = labels.placeholder;
    if (content.valueNonce !== nonce) { nonce = content.valueNonce; text.value = content.value; }
    write(error, content.error);
    submit.textContent = mode === 'failed' ? labels.retry : labels.submit;
    cancel.textContent = labels.cancel;
    words.textContent = content.statusText;
    write(stop, labels.stop);
    judge();
    measureSoon();
  });
  bridge.onFocus(() => {
    if (!content || content.mode === 'status') return;
    text.focus();
    text.setSelectionRange(text.value.length, text.value.length);
  });
  text.addEventListener('input', () => {
    if (!content) return;
    judge();
    bridge.send({ type: 'input', text: text.value });
    measureSoon();
  });
  text.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    send();
  });
  form.addEventListener('submit', event => { event.preventDefault(); send(); });
  addEventListener('keydown', event => { if (event.key === 'Escape' && !event.isComposing) bridge.send({ type: 'cancel' }); });
  cancel.addEventListener('click', () => bridge.send({ type: 'cancel' }));
  stop.addEventListener('click', () => bridge.send({ type: 'stop' }));
  new ResizeObserver(measure).observe(card);
})();`;

export const surfacePopoverDocument = (): InlineDocument => inlineDocument({ body, style, script });
