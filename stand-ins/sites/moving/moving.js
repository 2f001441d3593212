// What these pages share: texts that change by themselves, and a list of what the page was made to do.
const $ = selector => document.querySelector(selector);
const fill = (selector, text) => {
  const one = $(selector);
  one[one.localName === 'input' ? 'placeholder' : 'textContent'] = text;
};

/** One state after the other, each with its texts by their places. */
const turn = (ms, ...states) => {
  setInterval(() => {
    states.push(states.shift());
    for (const [selector, text] of Object.entries(states[0])) fill(selector, text);
  }, ms);
};

/** What a press on it does now: `{b}` stands for the text of the nearest such element. */
const meaning = button =>
  button.dataset.does.replace(/\{(\w+)\}/g, (_, name) => {
    let around = button.parentElement;
    while (!around.querySelector(name)) around = around.parentElement;
    return around.querySelector(name).textContent;
  });

/** All that can be pressed, also in shadow trees and frames. */
const offers = root =>
  [...root.querySelectorAll('*')].flatMap(one => {
    const inner = one.shadowRoot ?? one.contentDocument;
    return inner ? offers(inner) : one.matches('[data-does]') ? [one] : [];
  });

Object.assign(globalThis, { turn, meaning, offers, got: parent === self ? [] : parent.got });
addEventListener('DOMContentLoaded', () => {
  if (parent !== self) return;
  document.body.insertAdjacentHTML('beforeend', '<ol id="done" role="log" aria-label="Done"></ol>');
});
addEventListener('click', event => {
  const button = event.composedPath()[0].closest('[data-does]');
  if (!button) return;
  event.preventDefault();
  globalThis.got.push(meaning(button));
  const done = parent.document.querySelector('#done');
  done.insertAdjacentHTML('afterbegin', '<li></li>');
  done.firstChild.textContent = meaning(button);
});
