/** The script in which a draft grows: it makes its own page equal to each document that it gets, and leaves alone what stayed. */
export const LOCAL_DRAFT_CANVAS_SOURCE = 'vesk.core.webpage_draft.canvas.v1';

export const LOCAL_DRAFT_CANVAS_SCRIPT = String.raw`(() => {
  'use strict';
  const SOURCE = 'vesk.core.webpage_draft.canvas.v1';
  const AHEAD = 64;
  const live = new WeakMap();
  const ran = new Set();
  let shown = null;
  let own = null;

  const inert = script => {
    const holder = document.createElement('template');
    holder.innerHTML = script.outerHTML;
    return document.importNode(holder.content.firstChild, true);
  };
  const runs = script => {
    const fresh = document.createElement('script');
    for (const { name, value } of script.attributes) fresh.setAttribute(name, value);
    fresh.textContent = script.textContent;
    return fresh;
  };
  const build = source => {
    let node;
    if (source.localName === 'script' && source.namespaceURI === 'http://www.w3.org/1999/xhtml') {
      const key = source.src + '\n' + source.textContent;
      node = ran.has(key) ? inert(source) : runs(source);
      ran.add(key);
    } else {
      node = document.importNode(source, false);
      if (source.localName === 'template') node.content.append(document.importNode(source.content, true));
      for (const child of source.childNodes) node.append(build(child));
    }
    live.set(source, node);
    return node;
  };

  const sameAttributes = (node, before, after) => {
    for (const { name } of before.attributes) if (!after.hasAttribute(name)) node.removeAttribute(name);
    for (const { name, value } of after.attributes) {
      if (before.getAttribute(name) !== value) node.setAttribute(name, value);
    }
  };
  const isSameKind = (a, b) =>
    a.nodeType === b.nodeType &&
    a.nodeName === b.nodeName &&
    (a.nodeType !== Node.ELEMENT_NODE || (a.localName !== 'script' && a.localName !== 'template' && a.id === b.id));
  const drop = source => {
    const node = live.get(source);
    if (node && node.parentNode) node.remove();
  };

  const change = (parent, before, after) => {
    const old = [...before.childNodes];
    const next = [...after.childNodes];
    let at = 0;
    let last = null;
    const place = node => {
      const behind = last ? last.nextSibling : parent.firstChild;
      if (node !== behind) parent.insertBefore(node, behind);
      last = node;
    };
    next.forEach((source, index) => {
      let same = -1;
      for (let look = at; look < old.length && look < at + AHEAD; look++) {
        if (old[look].isEqualNode(source)) { same = look; break; }
      }
      if (same >= 0) {
        while (at < same) drop(old[at++]);
        const kept = live.get(old[at++]);
        adopt(old[at - 1], source);
        if (kept && kept.parentNode === parent) last = kept;
        return;
      }
      const held = old[at];
      const node = held && live.get(held);
      const comesLater = held && next.slice(index + 1, index + 1 + AHEAD).some(one => one.isEqualNode(held));
      if (node && node.parentNode === parent && !comesLater && isSameKind(held, source)) {
        at++;
        live.set(source, node);
        if (source.nodeType === Node.ELEMENT_NODE) {
          sameAttributes(node, held, source);
          change(node, held, source);
        } else if (held.data !== source.data) node.data = source.data;
        last = node;
        return;
      }
      place(build(source));
    });
    while (at < old.length) drop(old[at++]);
  };
  const adopt = (before, after) => {
    const node = live.get(before);
    if (node) live.set(after, node);
    before.childNodes.forEach((child, at) => adopt(child, after.childNodes[at]));
  };

  const show = html => {
    const next = new DOMParser().parseFromString(html, 'text/html');
    if (!shown) {
      const bare = document.implementation.createHTMLDocument('');
      bare.head.replaceChildren();
      shown = bare;
      own = [...document.head.childNodes];
      document.body.replaceChildren();
    }
    sameAttributes(document.documentElement, shown.documentElement, next.documentElement);
    sameAttributes(document.body, shown.body, next.body);
    for (const node of own) node.remove();
    change(document.head, shown.head, next.head);
    change(document.body, shown.body, next.body);
    shown = next;
  };

  addEventListener('message', event => {
    const { data } = event;
    if (event.source !== parent || !data || data.source !== SOURCE) return;
    if (data.type === 'document' && typeof data.html === 'string') show(data.html);
    if (data.type === 'close') document.documentElement.replaceChildren();
  });
  parent.postMessage({ source: SOURCE, type: 'ready' }, '*');
})();`;

/** A canvas whose script is another one is not shown. */
export const LOCAL_DRAFT_CANVAS_SCRIPT_SHA256 = '0d1b6676349621881ae475e7b5656993c0d70fa92f9a2e0bec63e5d85002ec7c';
