/** Makes markup of a model harmless: nothing in it runs, and nothing of it reaches beyond the element that it is for. */
import {
  attributeOf,
  attributesOf,
  childNodesOf,
  copyOf,
  makeBareElement,
  makeElement,
  nameOf,
  setAttribute,
} from './dom.ts';

const words = (text: string): ReadonlySet<string> => new Set(text.split(' '));

/** Gone with all that is in them: what runs, loads another page, or holds text that is not the page's. */
const DROPPED_TAGS = words(
  'script style template noscript iframe frame frameset object embed applet link meta base title head ' +
    'noembed noframes xmp plaintext portal fencedframe math foreignobject animate animatemotion animatetransform set',
);
const ALLOWED_TAGS = words(
  'a abbr address article aside b bdi bdo blockquote br button caption cite code col colgroup data dd del details dfn ' +
    'div dl dt em figcaption figure footer h1 h2 h3 h4 h5 h6 header hgroup hr i img input ins kbd label legend li main ' +
    'mark meter nav ol optgroup option p picture pre progress q rp rt ruby s samp section select small source span ' +
    'strong sub summary sup table tbody td textarea tfoot th thead time tr u ul var wbr ' +
    'svg g path circle ellipse line polygon polyline rect text tspan defs lineargradient radialgradient stop',
);
const ALLOWED_ATTRIBUTES = words(
  'alt checked cite class cols colspan datetime dir disabled height href id label lang loading max maxlength min name ' +
    'open placeholder readonly rel reversed role rows rowspan scope selected sizes span src srcset start step style ' +
    'tabindex title translate type value width ' +
    'cx cy d dx dy fill fill-opacity fill-rule font-size gradienttransform gradientunits offset opacity points ' +
    'preserveaspectratio r rx ry stop-color stop-opacity stroke stroke-dasharray stroke-linecap stroke-linejoin ' +
    'stroke-opacity stroke-width text-anchor transform viewbox x x1 x2 xmlns y y1 y2',
);
const URL_ATTRIBUTES = words('href src cite');
const FREE_ATTRIBUTE = /^(?:aria-[a-z-]{1,40}|data-[a-z0-9-]{1,40})$/;
const BAD_SOURCE = /javascript:|vbscript:|data:/i;
const BAD_STYLE = /expression\s*\(|javascript:|vbscript:|@import|behavior\s*:/i;

export function safeUrl(value: string, attribute: string): boolean {
  const plain = value.replace(/[\u0000-\u0020\u007f]+/g, '').toLowerCase();
  if (/^data:image\/(?:png|jpeg|gif|webp);base64,/.test(plain)) return attribute === 'src';
  const scheme = /^([a-z][a-z0-9+.-]*):/.exec(plain)?.[1];
  return scheme === undefined || ['http', 'https', 'mailto', 'tel'].includes(scheme);
}

function isHarmless(name: string, value: string): boolean {
  if (name.startsWith('on') || !(ALLOWED_ATTRIBUTES.has(name) || FREE_ATTRIBUTE.test(name))) return false;
  if (URL_ATTRIBUTES.has(name)) return safeUrl(value, name);
  if (name === 'srcset') return !BAD_SOURCE.test(value);
  return name !== 'style' || !BAD_STYLE.test(value);
}

/**
 * Made anew, and not cleaned: a handler in the markup belongs to the page's own scripts, so it would outlive its attribute
 * when that is taken away from here.
 */
function harmless(source: Node): Node[] {
  if (source.nodeType === Node.TEXT_NODE) return [copyOf(source)];
  if (!(source instanceof Element)) return [];
  const tag = nameOf(source);
  if (DROPPED_TAGS.has(tag)) return [];
  const inside = [...childNodesOf(source)].flatMap(harmless);
  if (!ALLOWED_TAGS.has(tag)) return inside;
  const copy = makeBareElement(source);
  for (const { name, value } of attributesOf(source)) {
    if (isHarmless(name.toLowerCase(), value)) setAttribute(copy, name, value);
  }
  if (tag === 'a' && attributeOf(copy, 'href') !== null) setAttribute(copy, 'rel', 'noopener noreferrer');
  for (const node of inside) copy.appendChild(node);
  return [copy];
}

export function sanitizeFragment(html: string): Node[] {
  const { content } = Object.assign(makeElement('template'), { innerHTML: html });
  return [...childNodesOf(content)].flatMap(harmless);
}
