import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { LONG_NUMBER, PRICE } from '../main/browser/agent/figures.ts';
import { makeComparing, type Near, type Standing } from '../main/browser/agent/page/comparing.ts';
import type { JsonRecord } from '../shared/reading/read.ts';
import { openLayoutsSite } from '../stand-ins/sites/layouts.ts';
import { refBeside } from './testing/browserActions.ts';
import { openHands } from './testing/hands.ts';

const site = await openLayoutsSite();
after(() => site.close());

type Told = Standing & Near;
/** One alone of its name, with the texts near it, the nearest first. */
const alone = (name: string, ...texts: string[]): Told => ({
  place: { steps: 1, isListed: false, isCard: false },
  called: [name],
  leadsTo: '',
  texts,
  nearest: texts.slice(0, 2),
  titles: [],
  close: [],
  beside: [],
  at: 0,
});
const slide = (name: string, title: string, ...texts: string[]): Told => ({
  ...alone(name, ...texts, title),
  titles: [title],
});
/** One that stands in each row of a list. Its own row comes first, the others may stand above or below it. */
const inRow = (name: string, row: string, ...others: string[]): Told => ({
  place: { steps: 1, isListed: true, isCard: false },
  called: [name],
  leadsTo: '',
  texts: textsOf(row, name),
  nearest: [],
  titles: [],
  close: [],
  beside: others.map(other => textsOf(other, name)),
  at: 0,
});
/** A row that is pressed itself. */
const card = (row: string, ...others: string[]): Told => ({
  ...inRow('', row, ...others),
  place: { steps: 0, isListed: true, isCard: true },
  called: textsOf(row),
});
const textsOf = (row: string, ...more: string[]) => [...row.split(', '), ...more].filter(Boolean);

type Must = 'press' | 'refuse';
type Read = [what: string, must: Must, then: Told, now: Told, later?: Told];
interface InPage {
  what: string;
  must: Must;
  html: string;
  /** Names, after words of their rows where others are called so too. `Name=text` is written. */
  press: string;
  /** What happens in the page once it was read, and right before the last press. */
  first?: string;
  meanwhile?: string;
  /** The person is asked first, and `meanwhile` happens before they answer. */
  asks?: string;
  /** By the Runner alone: here the price has changed before anybody is asked. */
  isAskedBefore?: true;
  /** How many presses the page gets. */
  got?: number;
}

const CHAT =
  '<header><h2>Ida</h2> <i>online</i></header><main><p>Hi</p></main><footer><textarea aria-label="Message">4711</textarea> <button>Send</button></footer>';
const MAILS =
  "<ul><li><b>Ann</b> <button onclick=\"fill('b', 'Tom', 'Eva')\">Delete</button></li><li><b>Tom</b> <button>Delete</button></li></ul>";
const SERVERS =
  '<ul><li>Server <i>Anna</i> <b>45</b> % busy <button>Restart</button></li><li>Server <i>Bert</i> <b>12</b> % busy <button>Restart</button></li></ul>';
/** Whoever presses another one than that at 18:05 gets more than one press counted. */
const flight = (time: string, says: string) =>
  `<li><b>${time}</b> Nonstop ${says} seats left <button onclick="got = this.parentElement.textContent.includes('18:05') ? 0 : 9">Select</button></li>`;
const FLIGHTS = `<ul>${flight('18:05', '<i>4</i>')}${flight('19:40', '<i>2</i>')}${flight('21:10', '<em>Cheapest</em> <i>7</i>')}</ul>`;
const build = (says: string, at: number) =>
  `<li><b>${says}</b> <i>${4 - at} min ago</i> <button onclick="got = this === document.querySelector('button') ? 0 : 8">Delete</button></li>`;
const BUILDS = `<ul>${['Build passed', 'Build failed', 'Build passed'].map(build).join('')}</ul>`;
const order = (name: string) => `<div onclick="0"><b>${name}</b><p><i>Preparing</i></p></div>`;
const ORDERS = order('Order 17') + order('Order 18');
const task = (name: string) => `<div><p>${name}</p> <button>Take</button></div>`;
const COLUMNS = `<div><h3>Doing</h3>${task('Plan the party')}</div><div><h3>Done</h3>${task('Write')}${task('Clean')}</div>`;
const note = (label: string, text: string, id = '') =>
  `<div id="${id}" onclick="0"><span>${label}</span><div>${text}</div></div>`;
/** Whoever presses another one than that of Dr. Reed gets more than one press counted. */
const doctor = (name: string, first: string) =>
  `<div><b>${name}</b> <u>2 free</u><p><button>${first}</button> <button onclick="got = this.closest('div').textContent.startsWith('Dr. Reed') ? 0 : 9">09:30</button></p></div>`;
const DOCTORS = doctor('Dr. Berg', '08:00') + doctor('Dr. Reed', '09:00');
const post = (text: string, likes: number) =>
  `<div><div><p>${text}</p></div><div><button>♥ <i>${likes}</i></button> <button>💬 <u>2</u></button></div></div>`;
const FEED = post('Lunch?', 3) + post('My bike', 12);
const GOODS =
  '<style>i { opacity: 0 } li:hover i { opacity: 1 }</style><ul><li><b>Red chair</b> <i onclick=0>Quick add</i></li><li><b>Sofa</b> <i onclick=0>Quick add</i></li></ul>';
/** Whoever presses that of the whole article gets more than one press counted. */
const ARTICLE = `<main><div><div><i onclick="got = 9">Like</i></div><section>${['Power is back', 'School buses run'].map(text => `<div><p>${text}</p><div><i onclick=0>Like</i></div></div>`).join('')}</section></div></main>`;
const SLIDES = `<div style="position: relative; width: 300px; height: 90px; overflow: hidden"><div style="display: flex">${['Red chair', 'Sofa'].map(name => `<section class="slide" style="flex: 0 0 300px"><b>${name}</b> <button onclick="got = $('b').textContent === '${name}' ? 0 : 8">Add to cart</button></section>`).join('')}</div></div>`;
const BOX = '<div role="dialog"><h2>Export</h2><p>We make your file</p><button>Close</button></div>';
const FILMS =
  '<h2>Cold Harbour</h2><p>All episodes now</p><h3>New to rent</h3><div><div><b>Paper Moons</b><i>Drama</i><button>Rent €3.99</button></div></div>';
const TRAIN = '<h3>To Berlin</h3><p>Train 08:17</p><p>40 €</p> <button>Pay</button>';

/** What stood there, and what changed. Where the words alone decide, they are told as they were read. */
// biome-ignore format: a table
const CASES: readonly (Read | InPage)[] = [
  ['a count and a sum of its own', 'press', inRow('+', 'Bread, 0, 0 €', 'Milk, 0, 0 €'), inRow('+', 'Bread, 3, 6 €', 'Milk, 0, 0 €')],
  ['last message and age of a card', 'press', card('Ann Berg, See you soon, 5 minutes ago', 'Tom Reed, Thanks'), card('Ann Berg, Are you there?, just now', 'Tom Reed, Thanks')],
  ['the state of an order', 'press', inRow('Open', 'Order 17, Preparing', 'Order 18, Delivered'), inRow('Open', 'Order 17, On its way', 'Order 18, Delivered')],
  ['a badge and a price', 'press', inRow('Add', 'Red chair, 40 €', 'Sofa, 300 €'), inRow('Add', 'Red chair, 38 €, Only 2 left', 'Sofa, 300 €')],
  ['a new mail on top, filled anew', 'refuse', inRow('Delete', 'Tax office, Your notice', 'Ann, Lunch?'), inRow('Delete', 'Ann, Lunch?', 'Shop, Your order', 'Tax office, Your notice')],
  ['another mail of her above, filled anew', 'refuse', inRow('Delete', 'Ann, See you', 'Bank, Statement'), inRow('Delete', 'Ann, Another one', 'Ann, See you')],
  ['another one of her below', 'press', inRow('Reply', 'Ann, See you', 'Bank, Statement'), inRow('Reply', 'Ann, See you', 'Ann, Another one')],
  ['a long list is scrolled, filled anew', 'refuse', inRow('Open', 'Invoice 3', 'Invoice 1', 'Invoice 2'), inRow('Open', 'Invoice 53', 'Invoice 51', 'Invoice 52')],
  ['a time is taken, and the rest moves up', 'refuse', inRow('19:30', '', '19:00'), inRow('20:00', '', '19:00')],
  ['another seat', 'refuse', inRow('Seat 2D', '', 'Seat 2B'), inRow('Seat 4D', '', 'Seat 4B')],
  ['what was not loaded yet', 'refuse', inRow('Add', 'Loading…', 'Loading…'), inRow('Add', 'Red chair', 'Sofa')],
  ['how things stand in its name', 'press', { ...alone(''), called: ['Ann Berg', 'online'] }, { ...alone(''), called: ['Ann Berg', 'typing…'] }],
  ['another span in its name', 'refuse', { ...alone(''), called: ['Ban for', '1 hour'] }, { ...alone(''), called: ['Ban for', '1 year'] }],
  ['another day in its name', 'refuse', { ...alone(''), called: ['Fri', 'Choose'] }, { ...alone(''), called: ['Sat', 'Choose'] }],
  ['another name in a row', 'refuse', inRow('Follow', 'Ann', 'Tom'), inRow('Block', 'Ann', 'Tom')],
  ['people like it', 'press', inRow('♥ 3', 'Ann, Lunch?', 'Tom, My bike'), inRow('♥ 12', 'Ann, Lunch?', 'Tom, My bike')],
  ['a row without words', 'press', { ...inRow('', '', ''), called: [] }, { ...inRow('', '', ''), called: [] }],
  ['words in a row that had none', 'refuse', { ...inRow('', '', ''), called: [] }, { ...inRow('', 'Ann', ''), called: [] }],
  ['almost the same name', 'refuse', alone('Follow', 'Ann Berg'), alone('Following', 'Ann Berg')],
  ['another question', 'refuse', alone('Yes', 'Keep your files?'), alone('Yes', 'Delete all files?')],
  ['another second sentence', 'refuse', alone('OK', 'Ann will be invited.', 'Are you sure?'), alone('OK', 'All files will go.', 'Are you sure?')],
  ['the next one of a queue', 'refuse', alone('Approve', 'Ann', 'Request from'), alone('Approve', 'Tom', 'Request from')],
  ['the next slide', 'refuse', alone('Look inside', '99 €', 'Red chair'), alone('Look inside', '900 €', 'Sofa'), alone('Look inside', '20 €', 'Lamp')],
  ['the next slide without a price', 'refuse', slide('Look inside', 'Red chair', 'For your garden'), slide('Look inside', 'Sofa', 'Soft and wide'), slide('Look inside', 'Lamp', 'Warm light')],
  ['the next slide of a single line', 'refuse', slide('Discover', 'Sun in Oslo'), slide('Discover', 'Snow in Rome'), slide('Discover', 'Two for one')],
  ['the arrow beside slides', 'press', alone('Next slide', '99 €', 'Red chair'), alone('Next slide', '900 €', 'Sofa'), alone('Next slide', '20 €', 'Lamp')],
  ['the same arrow at the end of the slides', 'press', alone('Next slide', 'Red chair'), alone('Go to first slide', 'Sofa')],
  ['the other arrow', 'refuse', alone('Next slide', 'Red chair'), alone('Go to last slide', 'Red chair')],
  ['what stops slides, and starts them by now', 'refuse', alone('Pause autoplay', 'Red chair'), alone('Start autoplay', 'Red chair')],
  ['what guests say, with their names', 'press', alone('All reviews', 'Ann', 'Very quiet'), alone('All reviews', 'Tom', 'Lovely breakfast'), alone('All reviews', 'Eva', 'We will be back')],
  ['the next song', 'press', alone('Volume', 'Red boat', 'By Ann'), alone('Volume', 'Old sea', 'By Tom')],
  ['the next song beside what has a key', 'press', alone('Subtitles (c)', 'Red boat', 'By Ann'), alone('Subtitles (c)', 'Old sea', 'By Tom')],
  ['the next episode has begun', 'press', alone('Forward 30 seconds', 'Bees', 'Part 1'), alone('Forward 30 seconds', 'Wasps', 'Part 2')],
  ['the title of a live video below its player', 'press', alone('Settings', 'Building a boat', 'By Ann'), alone('Settings', 'Now sanding', 'By Ann')],
  ['the next song, which nobody meant', 'refuse', alone('Next', 'Red boat', 'By Ann'), alone('Next', 'Old sea', 'By Tom')],
  ['prices of a stock exchange beside it', 'press', alone('Sign in', 'Gold 2,310 $', 'Sun in Oslo'), alone('Sign in', 'Oil 82 $', 'Rain in Rome')],
  ['another account', 'refuse', alone('Go on', 'Account 12345678', 'To Ann'), alone('Go on', 'Account 87654321', 'To Ann')],
  ['another account, in groups', 'refuse', alone('Go on', 'DE12 3456 7890 1234'), alone('Go on', 'DE12 3456 7890 4321')],
  ['it has been saved', 'press', alone('Publish', 'Saving…', 'My trip'), alone('Publish', 'Saved just now', 'My trip')],
  ['it goes on by itself', 'press', alone('Start again', 'Uploading, 2 of 3', 'My trip'), alone('Start again', 'All is there', 'My trip')],
  ['somebody bids more', 'press', alone('Place bid', 'You’re the highest bidder', 'Clock'), alone('Place bid', 'No reserve', 'Clock')],
  ['已保存', 'press', alone('下一步', '正在保存…', '我的旅行'), alone('下一步', '5 分钟前已自动保存', '我的旅行')],
  ['另一个问题', 'refuse', alone('是', '保留你的文件？'), alone('是', '删除所有文件？')],
  ['a hint goes', 'press', alone('Send', 'Please add a title', 'My trip'), alone('Send', 'My trip')],
  ['visitors are counted', 'press', alone('Go on', '12,345 visitors', 'My trip'), alone('Go on', '12,401 visitors', 'My trip')],
  ['films are counted without a comma', 'press', alone('More', '45210 views', 'My trip'), alone('More', '45213 views', 'My trip')],
  ['another order, which is ready, too', 'refuse', alone('Go on', 'Order 45210 is ready', 'My trip'), alone('Go on', 'Order 45213 is ready', 'My trip')],
  ['a headline is typed', 'press', alone('Get started', 'We build web sh'), alone('Get started', 'We build web shops'), alone('Get started', 'We')],
  ['a headline is typed, and gone for a moment', 'press', alone('Get started', 'We build web sh', 'Since 1999'), alone('Get started', 'Since 1999')],
  ['something farther away', 'press', alone('Menu', 'Home and Garden', 'Red chair', 'Best of May'), alone('Menu', 'Home and Garden', 'Red chair', 'Sofa')],
  ['an age goes on beside a title', 'press', slide('Rename', 'Harbour plan', 'Edited just now'), slide('Rename', 'Harbour plan', 'Edited 1 min ago')],
  ['it stands otherwise by now', 'press', slide('Rename', 'Nightly build', 'Running'), slide('Rename', 'Nightly build', 'Passed')],
  ['more is deleted than was chosen', 'refuse', alone('Delete 1 photo', 'My trip'), alone('Delete 30 photos', 'My trip')],
  ['a playlist that is called as if it told how things stand', 'press', inRow('Play', 'Live, 9 songs', 'Summer, 30 songs'), inRow('Play', 'Live, 10 songs', 'Summer, 30 songs')],
  ['two people swap their days, filled anew', 'press', inRow('Edit', 'Tuesday, Ann', 'Wednesday, Tom'), inRow('Edit', 'Tuesday, Tom', 'Wednesday, Ann')],
  ['her next request, once the first was dealt with', 'refuse', inRow('Approve', 'Ann, Expense, €48', 'Tom, Expense, €9'), inRow('Approve', 'Ann, New laptop, €900', 'Tom, Expense, €9')],
  ['a clock ticks while somebody waits', 'press', inRow('Accept', 'Ann, Delivery, 0:34', 'Tom, Delivery, 0:12'), inRow('Accept', 'Ann, Delivery, 0:36', 'Tom, Delivery, 0:14')],
  ['minutes tick while somebody waits', 'press', inRow('Accept', 'Ann, Delivery, 2:34', 'Tom, Delivery, 1:12'), inRow('Accept', 'Ann, Delivery, 2:36', 'Tom, Delivery, 1:14')],
  ['she asks for another hour', 'refuse', inRow('Accept', 'Ann, Delivery, 9:00', 'Tom, Delivery, 8:30'), inRow('Accept', 'Ann, Delivery, 9:30', 'Tom, Delivery, 8:30')],
  ['her next bill in the place of the first', 'refuse', inRow('Mark as paid', 'Ann, Rent, €48', 'Tom, Paint, €9'), inRow('Mark as paid', 'Ann, New laptop, €900', 'Tom, Paint, €9')],
  ['somebody bids more for what one watches', 'press', inRow('Watch', 'Clock, Ann leads, €55', 'Lamp, Ida leads, €12'), inRow('Watch', 'Clock, Ida leads, €60', 'Lamp, Ida leads, €12')],
  ['another room is the free one by now', 'refuse', inRow('Book', 'Floor 1, 6 seats, free', 'Floor 1, 4 seats, taken', 'Floor 2, 6 seats, taken'), inRow('Book', 'Floor 1, 4 seats, free', 'Floor 1, 6 seats, taken', 'Floor 2, 6 seats, taken')],
  ['somebody else writes of the same', 'refuse', inRow('Reply', 'Lena, Offer', 'Lena, Lunch', 'Ida, Photos'), inRow('Reply', 'Mia, Offer', 'Lena, Lunch', 'Ida, Photos')],
  ['a task is taken and begun', 'press', inRow('Comment', 'Move icons, Backlog, Nobody', 'New font, Doing, Lena'), inRow('Comment', 'Move icons, Doing, Tom', 'New font, Doing, Lena')],
  ['her payslip of another month', 'refuse', inRow('Download', 'Ann, Payslip, March', 'Tom, Payslip, March'), inRow('Download', 'Ann, Payslip, July', 'Tom, Payslip, March')],
  ['a box is closed in which something is counted', 'press', inRow('Close', 'Oak lamp, 8 people have it', 'Summer sale'), inRow('Close', 'Oak lamp, 9 people have it', 'Summer sale')],
  ['she asks for more by now', 'refuse', inRow('Approve', 'Ann, Expense, €48', 'Tom, Expense, €9'), inRow('Approve', 'Ann, Expense, €112', 'Tom, Expense, €9')],
  ['she asks for something else as well', 'press', inRow('Approve', 'Ann, Expense, €48', 'Tom, Expense, €9'), inRow('Approve', 'Ann, Expense, €48', 'Ann, Expense, €112', 'Tom, Expense, €9')],
  ['her next order, told by a number alone', 'refuse', inRow('Cancel', 'Ann, #905', 'Tom, #904'), inRow('Cancel', 'Ann, #906', 'Tom, #904')],
  ['a ticket for fewer days, filled anew', 'refuse', inRow('Add', 'City ticket, 3 days', 'City ticket, 6 days'), inRow('Add', 'City ticket, 1 day', 'City ticket, 3 days', 'City ticket, 6 days')],
  ['another one asks, and all that a row said stands in some other one, too', 'refuse', inRow('Approve', 'Paul, New laptop, just now', 'Paul, Holiday, 2 min ago', 'Ida, New laptop, 3 min ago'), inRow('Approve', 'Lena, Home office, just now', 'Paul, New laptop, 1 min ago', 'Paul, Holiday, 3 min ago', 'Ida, New laptop, 4 min ago')],
  ['a minute goes by in such a row', 'press', inRow('Open', 'Paul, New laptop, just now', 'Paul, Holiday, 2 min ago', 'Ida, New laptop, 3 min ago'), inRow('Open', 'Paul, New laptop, 1 min ago', 'Paul, Holiday, 3 min ago', 'Ida, New laptop, 4 min ago')],
  ['one more answer', 'press', alone('1 reply', 'My trip'), alone('2 replies', 'My trip')],
  ['as many of something else', 'refuse', alone('1 reply', 'My trip'), alone('2 photos', 'My trip')],
  ['the time to wait is over', 'press', alone('Skip ad in 2', 'Red boat'), alone('Skip ad', 'Red boat')],
  ['the state that a row begins with', 'press', card('Queued, Move icons, #910 on main', 'Passed, Fix login, #909 on main'), card('Running, Move icons, #910 on main', 'Passed, Fix login, #909 on main')],
  ['the same alarm once more, filled anew', 'refuse', inRow('Dismiss', 'Front door opened, 2 min ago', 'Rain, 5 min ago'), inRow('Dismiss', 'Front door opened, just now', 'Front door opened, 3 min ago', 'Rain, 6 min ago')],
  ['a row that begins with how long it lasts', 'press', card("90', Genoa, Parma", '20:45, Turin, Rome'), card('FT, Genoa, Parma', '20:45, Turin, Rome')],
  ['what a row begins with, as some others do', 'refuse', card('Restore, Draft letter', 'Open, Bill', 'Restore, Song'), card('Delete, Draft letter', 'Open, Bill', 'Restore, Song')],
  ['what a row begins with, and does', 'refuse', card('Call, Ann', 'Call, Tom'), card('Block, Ann', 'Block, Tom')],
  ['the next run of the same name', 'refuse', card('Queued, Nightly, #910 on main', 'Passed, Fix login, #909 on main'), card('Queued, Nightly, #911 on main', 'Queued, Nightly, #910 on main')],
  ['what people say about the shop', 'press', alone('Sign up', 'Best shop in town'), alone('Sign up', 'So quick!'), alone('Sign up', 'My chair is great')],

  { what: 'tools appear under the pointer, and the time goes', must: 'press', press: 'Tom Reed/Star', html: `<ul> <li onmouseenter="this.lastElementChild.outerHTML = '<i onclick=0 title=Archive>A</i><i onclick=0 title=Mute>M</i>'"><b>Tom Reed</b> <button aria-label="Star">☆</button> Photos <time>10:41</time></li> <li><b>Eva Lang</b> <button aria-label="Star">☆</button> Lunch <time>09:12</time></li></ul>` },
  { what: 'the whole list is built anew', must: 'press', press: 'Anna/Restart', meanwhile: "stage.innerHTML = stage.innerHTML.replace('45', '48')", html: SERVERS },
  { what: 'the whole list is built anew time and again', must: 'press', press: 'Anna/Restart, Bert/Restart, Anna/Restart', got: 3, first: 'stage.innerHTML += 0', html: SERVERS.replace('<ul', '<ul onclick="setTimeout(() => (stage.innerHTML += 0))"') },
  { what: 'the list is built anew once somebody points there', must: 'press', press: 'Bert/Restart', html: SERVERS.replace('<ul', '<ul onmouseenter="this.innerHTML += 0"') },
  { what: 'it is built anew, and then filled anew', must: 'refuse', press: 'Anna/Restart, Anna/Restart', got: 1, first: 'stage.innerHTML += 0', meanwhile: "fill('i', 'Carl')", html: SERVERS },
  { what: 'the elements of the list are filled anew', must: 'refuse', press: 'Tom/Delete', meanwhile: "fill('b', 'Eva', 'Ann')", html: MAILS },
  { what: 'rows that only a time tells apart are built anew', must: 'press', press: '18:05/Select', meanwhile: "fill('i', '3'); stage.innerHTML += 0", html: FLIGHTS },
  { what: 'such a row has gone, and another one says the same but its time', must: 'refuse', press: '18:05/Select', meanwhile: "$('li').remove(); fill('i', '4'); stage.innerHTML += 0", html: FLIGHTS },
  { what: 'rows change places in the elements that stay', must: 'press', press: '18:05/Select', meanwhile: "fill('b', '21:10', '19:40', '18:05'); fill('i', '7', '2', '4')", html: FLIGHTS },
  { what: 'the same time with several doctors, built anew', must: 'press', press: 'Dr. Reed/09:30', meanwhile: "$('u').textContent = '3 free'; stage.innerHTML += 0", html: DOCTORS },
  { what: 'the doctors change places, filled anew', must: 'press', press: 'Dr. Reed/09:30', meanwhile: "fill('b', 'Dr. Reed', 'Dr. Berg')", html: DOCTORS },
  { what: 'this one goes, built anew', must: 'refuse', press: 'Dr. Berg/09:30', meanwhile: "$('div').remove(); stage.innerHTML += 0", html: DOCTORS },
  { what: 'the only one of a list moves down, filled anew', must: 'press', press: 'Approve', meanwhile: "add('ul', $('li').outerHTML); fill('b, i', 'Tom', 'Friday', 'Ann', '3 to 7 May')", html: '<h2>Requests</h2><ul><li><b>Ann</b> <i>3 to 7 May</i> <button>Approve</button></li></ul>' },
  { what: 'another question in a table that only lays it out', must: 'refuse', press: 'Yes', meanwhile: "fill('p', 'Delete all files?')", html: '<table><tr><td><h2>Files</h2><p>Keep your files?</p><button>Yes</button></td></tr></table>' },
  { what: 'somebody else has the room', must: 'refuse', press: 'Remove', meanwhile: "fill('p', 'Tom Reed')", html: '<h2>Room 4</h2><p>Ann Berg</p><button>Remove</button>' },
  { what: 'a name is pressed, and she is back from lunch', must: 'press', press: 'Ann Berg', meanwhile: "fill('i', 'Away', 'Free')", html: '<ul><li><button>Tom Reed</button> <i>Away</i></li><li><button>Ann Berg</button> <i>At lunch</i></li></ul>' },
  { what: 'another one is the only bill that is open', must: 'refuse', press: 'Ann/Mark as paid', meanwhile: "fill('b, i', 'Eva', 'Laptop')", html: '<ul><li><b>Ann</b> <i>Rent</i> <button>Mark as paid</button></li><li>Tom Paint <button>Undo</button></li></ul>' },
  { what: 'a long comment is answered', must: 'press', press: 'Ann/Reply', html: `<div><b>Ann</b>${'<p>Yes</p><p>No</p>'.repeat(10)}<button>Reply</button></div><div><b>Tom</b><button>Reply</button></div>` },
  { what: 'another question below the same title', must: 'refuse', press: 'Continue', meanwhile: "fill('p', 'Delete all files?')", html: '<h2>Files</h2><p>Keep your files?</p><button>Continue</button>' },
  { what: 'a short conversation that is a button', must: 'press', press: 'Tom Reed OK', meanwhile: "fill('p', 'Ann Berg', 'See you', 'Tom Reed', 'Lunch?')", html: '<div role="button" tabindex="0"><p>Ann Berg</p><p>See you</p></div><div role="button" tabindex="0"><p>Tom Reed</p><p>OK</p></div>' },
  { what: 'a press writes the page anew', must: 'press', press: 'Save, Copy link', got: 2, html: '<section onclick="setTimeout(() => (this.innerHTML += 0))"><h2>Profile</h2><button>Save</button><h2>Link</h2><button>Copy link</button></section>' },
  { what: 'another room was taken from the same look', must: 'refuse', asks: 'payment', isAskedBefore: true, press: 'Sea view, Complete booking · €192', got: 1, html: `<p>We hold it <button><b>Complete booking · €192</b></button></p><p><button onclick="fill('b', 'Complete booking · €428')">Sea view</button></p>` },
  { what: 'a letter costs more by now', must: 'refuse', asks: 'payment', press: 'Subscribe', meanwhile: "fill('p', '€50 a month')", html: '<h3>Others bought</h3><i>Lamp €20</i><h3>Newsletter</h3><p>€5 a month</p><form><input type="email"><button type="button">Subscribe</button></form>' },
  { what: 'a letter is ordered below what others buy', must: 'press', asks: 'payment', press: 'Subscribe', meanwhile: "fill('i', 'Vase €35')", html: '<h3>Others bought</h3><i>Lamp €20</i><h3>Newsletter</h3><form><input type="email"><button type="button">Subscribe</button></form>' },
  { what: 'an answer that is being written is stopped', must: 'press', press: 'Stop', meanwhile: "turn('p', 300, 'Here is the plan', 'Here is the plan for May')", html: '<h2>Assistant</h2><p>Here is</p><button>Stop</button>' },
  { what: 'an answer is copied that has been written on', must: 'press', press: 'Copy', meanwhile: "fill('p', 'Here is the plan for May')", html: '<h2>Assistant</h2><p>Here is the plan</p><button>Copy</button>' },
  { what: 'a bill of another month', must: 'refuse', press: 'Approve', meanwhile: "fill('p', 'April')", html: '<h2>Payslip</h2><p>March</p><button>Approve</button>' },
  { what: 'another song is liked', must: 'refuse', press: 'Like', meanwhile: "fill('p', 'Low Tide', 'Elo')", html: '<h2>Now playing</h2><p>Sea Song</p><p>Mara</p><button>Like</button>' },
  { what: 'the table that was free is taken', must: 'refuse', press: 'Hafenblick/Choose', meanwhile: "fill('i', '19:30', '21:30')", html: '<ul><li><b>Seestern</b> <i>19:30</i> <button>Choose</button></li><li><b>Hafenblick</b> <i>19:00</i> <button>Choose</button></li></ul>' },
  { what: 'sums in a row are built anew', must: 'press', asks: 'payment', press: 'Bid €430', meanwhile: 'stage.innerHTML += 0', html: '<h2>Clock</h2><p><button>Bid €420</button> <button>Bid €430</button> <button>Bid €460</button></p>' },
  { what: 'what others buy', must: 'press', asks: 'payment', press: 'Buy now', meanwhile: "fill('i', 'Vase €35')", html: '<h2>Oak table</h2><p>€249</p><button>Buy now</button><p>Others bought</p><i>Lamp €20</i>' },
  { what: 'an order is packed before it is cancelled', must: 'press', press: 'Cancel order', meanwhile: "fill('i', 'Being packed')", html: '<h3>Order 17</h3><p>Total €12.00</p><i>Order received</i> <button>Cancel order</button>' },
  { what: 'her name comes above the list', must: 'press', press: 'Ann Berg', meanwhile: "fill('i', 'Ann Berg')", html: '<div><p>Kick-off</p><i>Tom Reed</i></div><label><input type="checkbox"> Mine</label> <label><input type="checkbox"> Ann Berg</label>' },
  { what: 'hearts of a feed tick', must: 'press', press: 'Lunch/♥ 3', meanwhile: "fill('i', '4', '13')", html: FEED },
  { what: 'drawn hearts tick', must: 'press', press: 'Lunch/36', meanwhile: "fill('i', '37', '13')", html: '<div><p>Lunch?</p><div><button><svg></svg><i>36</i></button> <button><svg></svg><u>2</u></button></div></div><div><p>My bike</p><div><button><svg></svg><i>12</i></button> <button><svg></svg><u>5</u></button></div></div>' },
  { what: 'drawn hearts tick in a post alone', must: 'press', press: '36', meanwhile: "fill('i', '37')", html: '<p>Lunch?</p><div><button><svg></svg><i>36</i></button> <button><svg></svg><u>2</u></button></div>' },
  { what: 'hearts that styles draw tick', must: 'press', press: '36', meanwhile: "fill('b', '37')", html: '<style>i::before { content: "♥" / "" }</style><p>Lunch?</p><div><button><i></i><b>36</b></button></div>' },
  { what: 'another day with a dot', must: 'refuse', press: '12', meanwhile: "fill('b', '19', '20')", html: '<style>i::before { content: "•" / "" }</style><p>Your visit</p><button><b>12</b><i></i></button> <button><b>13</b><i></i></button>' },
  { what: 'a time that alone tells a mail goes under the pointer', must: 'press', press: '9:41/Star', html: '<style>li:hover i { display: none }</style><ul><li>Mum <b>Photos</b> <i>9:41</i> <button>Star</button></li><li>Mum <b>Photos</b> <i>23 May</i> <button>Star</button></li><li>Tom <b>Lunch</b> <i>22 May</i> <button>Star</button></li></ul>' },
  { what: 'such a mail has gone', must: 'refuse', press: '9:41/Star', meanwhile: "$('li').remove()", html: '<style>li:hover i { display: none }</style><ul><li>Mum <b>Photos</b> <i>9:41</i> <button>Star</button></li><li>Mum <b>Photos</b> <i>23 May</i> <button>Star</button></li><li>Tom <b>Lunch</b> <i>22 May</i> <button>Star</button></li></ul>' },
  { what: 'what is seen under the pointer alone', must: 'press', press: 'Sofa/Quick add', html: GOODS },
  { what: 'something else is seen there by now', must: 'refuse', press: 'Sofa/Quick add', meanwhile: "fill('i', 'Quick add', 'Buy at once')", html: GOODS },
  { what: 'the last message of a conversation', must: 'press', press: 'Ann Berg See you soon 5 minutes ago', meanwhile: "fill('div', 'Ann Berg', 'Are you there?', 'just now')", html: '<ul><li tabindex="0" onclick="0"><div>Ann Berg</div><div>See you soon</div><div>5 minutes ago</div></li><li tabindex="0" onclick="0"><div>Tom Reed</div><div>Thanks</div><div>2 hours ago</div></li></ul>' },
  { what: 'somebody alone in a list comes online', must: 'press', press: 'Ann Berg away', meanwhile: "fill('i', 'online')", html: '<h3>Chats</h3><p><span onclick="0"><b>Ann Berg</b> <i>away</i></span></p>' },
  { what: 'the state of an order that is pressed itself', must: 'press', press: 'Order 17 Preparing', meanwhile: "fill('i', 'On its way')", html: ORDERS },
  { what: 'another order that is pressed itself', must: 'refuse', press: 'Order 17 Preparing', meanwhile: "fill('b', 'Order 27', 'Order 28')", html: ORDERS },
  { what: 'the same button with another length in each row, filled anew', must: 'refuse', press: 'Listen 4 min', meanwhile: "fill('h3, i', 'Harbour', '1 hour')", html: '<div><h3>Old map</h3><span onclick="0">Listen <i>4 min</i></span> <span onclick="0">Save <u>for later</u></span></div><div><h3>Budget</h3><span onclick="0">Listen <b>30 secs</b></span> <span onclick="0">Save <u>for later</u></span></div>' },
  { what: 'a conversation moves up with its last message', must: 'press', press: 'Tom Reed Thanks', meanwhile: "fill('i', 'On my way'); $('ul').prepend($('li:last-child')); stage.innerHTML += 0", html: '<div><ul><li><div role="button" tabindex="0"><b>Ann Berg</b> See you soon</div> <u>2 min</u></li><li><div role="button" tabindex="0"><b>Tom Reed</b> <i>Thanks</i></div> <u>9 min</u></li></ul></div>' },
  { what: 'the only card of its column has gone to another one', must: 'press', press: 'Plan the party/Take', meanwhile: "fill('p', 'Write', 'Clean', 'Plan the party')", html: COLUMNS },
  { what: 'another card is the only one of the column', must: 'refuse', press: 'Plan the party/Take', meanwhile: "fill('p', 'Call Ann')", html: COLUMNS },
  { what: 'words in a line, which one listener for all of them presses', must: 'press', press: '♥ Like 6', meanwhile: "fill('b', 'Like 7')", html: '<style>span, a { cursor: pointer }</style><p>A post.</p><span>♥ <b>Like 6</b></span> <a>Share</a>' },
  { what: 'pictures in rows without words', must: 'press', press: 'Star', html: '<ul><li><button aria-label="Star"></button><img></li><li><img></li></ul>' },
  { what: 'another question in a page', must: 'refuse', press: 'Yes', meanwhile: "fill('p', 'Delete all files?')", html: '<p>Keep your files?</p> <button>Yes</button> <button>No</button>' },
  { what: 'another question after what was told in between', must: 'refuse', press: 'Yes', meanwhile: "turn('p', 900, 'Counting your files', 'Delete all files?')", html: '<p>Keep your files?</p> <button>Yes</button> <button>No</button>' },
  { what: 'the page shows another album', must: 'refuse', press: 'Open', meanwhile: "fill('h2', 'Papers')", html: '<h2>Photos</h2><p>Shared with Tom</p><p>Made by Mia</p><button>Open</button>' },
  { what: 'the page shows another file without a title', must: 'refuse', press: 'Delete', meanwhile: "fill('b', 'Papers')", html: '<b>Photos</b><p>Shared with Tom</p><p>Made by Mia</p><button>Delete</button>' },
  { what: 'another file, and the first was called as if it told how things stand', must: 'refuse', press: 'Delete', meanwhile: "fill('b', 'Invoice')", html: '<h2>Files</h2><p><b>Draft</b> <button>Delete</button></p>' },
  { what: 'a file that is called so by now', must: 'refuse', press: 'Delete', meanwhile: "fill('b', 'Draft')", html: '<h2>Files</h2><p><b>Invoice</b> <button>Delete</button></p>' },
  { what: 'a file is deleted that has been saved', must: 'press', press: 'Delete', meanwhile: "fill('i', 'Saved just now')", html: '<h2>Files</h2><p><b>Invoice</b> <i>Saving…</i> <button>Delete</button></p>' },
  { what: 'somebody is removed who has joined by now', must: 'press', press: 'Remove', meanwhile: "fill('i', 'Member')", html: '<h2>People</h2><p><b>Ann</b> <i>Pending</i> <button>Remove</button></p>' },
  { what: 'a box is closed whose file is ready by now', must: 'press', press: 'Close', meanwhile: "fill('p', 'Your file is ready')", html: BOX },
  { what: 'another box', must: 'refuse', press: 'Close', meanwhile: "fill('h2, p', 'Your order', 'Sofa')", html: BOX },
  { what: 'a box asks whether to close something else', must: 'refuse', press: 'Close', meanwhile: "fill('p', 'Close your account?')", html: BOX.replace('We make your file', 'Close this chat?') },
  { what: 'another ticket is closed', must: 'refuse', press: 'Close', meanwhile: "fill('p', 'The lamp is broken')", html: BOX.replace('dialog', 'group') },
  { what: 'slides that a box lay over stay where they are', must: 'press', press: 'Sofa, Sofa', meanwhile: "$('aside').remove()", html: `<style>div { width: 300px; overflow: hidden; white-space: nowrap } button { width: 140px } aside { position: fixed; inset: 0 }</style><div><button>Lamp</button><button onclick="got = this.parentElement.scrollLeft">Sofa</button><button>Bed</button><button>Chair</button></div><aside>Your cart</aside>` },
  { what: 'another thing is taken out of a basket', must: 'refuse', press: '×', meanwhile: "fill('p', 'Sofa')", html: '<div role="dialog"><h2>Your basket</h2><div><p>Red chair</p> <button>×</button></div></div>' },
  { what: 'somebody else has switched it off', must: 'refuse', press: 'Toggle', meanwhile: "fill('i', 'Off')", html: '<h3>Heating</h3><i>On</i> <button>Toggle</button>' },
  { what: 'a bar that slides away while one reads on', must: 'press', press: 'Help, Bag', got: 2, first: "let last = 0; onscroll = () => { $('nav')?.classList.toggle('up', scrollY > last); last = scrollY; }", html: '<style>nav { position: fixed; top: 0; transition: transform .2s } .up { transform: translateY(-100%) }</style><nav><button>Bag</button></nav><div style="height: 3000px">Goods</div><button>Help</button>' },
  { what: 'a list grows above it while one scrolls there', must: 'press', press: 'Help', first: "let parts = 0; onscroll = () => { if ($('article') && parts++ < 3) add('article', '<p style=\"height: 2000px\">More</p>'); }", html: '<article><p style="height: 2000px">News</p></article><button>Help</button>' },
  { what: 'a bar above a page that changes', must: 'press', press: 'Basket', meanwhile: "fill('h2, p', 'Sofa', 'Soft')", html: '<header>Home and Garden <button>Basket</button></header><h2>Red chair</h2><p>Hard</p>' },
  { what: 'another mail below its tools and a count', must: 'refuse', press: 'Delete', meanwhile: "fill('h2, p', 'Your notice', 'Tax office')", html: '<div><button>Delete</button> <i>1 of 1,234</i></div><h2>Lunch?</h2><p>Ann</p>' },
  { what: 'a line of news, and what is told in passing', must: 'press', press: 'Go on', meanwhile: "fill('i, b', 'Rain in Rome', 'Copied')", html: '<div><i role="marquee">Sun in Oslo</i><b role="status">Ready</b><p>Your trip</p><button>Go on</button></div>' },
  { what: 'tabs beside what is said once', must: 'press', press: 'Shipping', meanwhile: "fill('p, i', 'Fair warning', 'Going once')", html: '<h2>Clock</h2><p>In the room now</p><i>Who gives more?</i><div><button role="tab">Condition</button> <button role="tab">Shipping</button></div>' },
  { what: 'the tabs of something else', must: 'refuse', press: 'Shipping', meanwhile: "fill('h2', 'Chair')", html: '<h2>Clock</h2><p>In the room now</p><i>Who gives more?</i><div><button role="tab">Condition</button> <button role="tab">Shipping</button></div>' },
  { what: 'what is told of a hotel below its heart', must: 'press', press: 'Save', meanwhile: "fill('p, i', 'Prices rise at weekends', 'Small rooms, big hearts')", html: '<div><div><u>3 / 6</u><button>Save</button></div><h1>Sea hotel</h1><p>Many look at these dates</p><i>Best breakfast</i></div>' },
  { what: 'another hotel below that heart', must: 'refuse', press: 'Save', meanwhile: "turn('h1, p', 700, 'Mountain hotel', 'Old mill')", html: '<div><div><u>3 / 6</u><button>Save</button></div><h1>Sea hotel</h1><p>Many look at these dates</p><i>Best breakfast</i></div>' },
  { what: 'how an order stands that is on its way', must: 'press', press: 'Details', meanwhile: "fill('b', 'Courier is two streets away')", html: '<div><b>Your order is being prepared</b><p>Arrives in <i>20:13</i></p></div><button>Call</button> <button>Details</button>' },
  { what: 'a headline types itself', must: 'press', press: 'Get started', meanwhile: "turn('h2', 700, 'We build web', 'We build web shops', 'We')", html: '<h2>We build</h2><button>Get started</button>' },
  { what: 'the examples in a search change', must: 'press', press: 'Search', meanwhile: "turn('input', 900, 'Try “sofa”', 'Try “lamp”')", html: '<input name="q" placeholder="Try “chair”"> <button>Search</button>' },
  { what: 'somebody writes into such a field', must: 'press', press: 'Try “chair”=Bed, Go', got: 1, first: "turn('input', 900, 'Try “sofa”', 'Try “lamp”')", html: '<input placeholder="Try “chair”"> <button>Go</button>' },
  { what: 'slides come round again', must: 'press', press: 'Add to cart', meanwhile: "turn('h3', 700, 'Sofa', 'Lamp', 'Red chair')", html: '<h3>Red chair</h3><button>Add to cart</button>' },
  { what: 'slides come round again whose buttons are called otherwise', must: 'press', press: 'Shop garden', meanwhile: "turn('h3', 700, 'New in: Oak', 'Summer sale'); turn('button', 700, 'Discover oak', 'Shop garden')", html: `<h3>Summer sale</h3><button onclick="got = this.textContent === 'Shop garden' ? 0 : 9">Shop garden</button>` },
  { what: 'notices turn beside what opens them', must: 'press', press: 'More', got: 1, meanwhile: "turn('p', 700, 'Lifts are out of order', 'Storm in the north', 'Works in the south')", html: `<p>Works in the south</p><button onclick="got = $('p').textContent.startsWith('Works') ? 0 : 9">More</button>` },
  { what: 'an entry is built anew below what is there for the whole article', must: 'press', press: 'Power is back/Like', meanwhile: "$('section').innerHTML += ''", html: ARTICLE },
  { what: 'what stands alone in its box is built anew', must: 'press', press: 'Show new entries', meanwhile: "$('div').innerHTML += ''", html: '<style>i { display: block; cursor: pointer }</style><h1>Paper</h1><div><i><i>Show new entries</i></i></div><p>More</p>' },
  { what: 'such an entry is liked by now, and the article is not', must: 'refuse', press: 'Power is back/Like', meanwhile: "$('section').innerHTML = $('section').innerHTML.replace('Like', 'Liked')", html: ARTICLE },
  { what: 'the only entry is liked by now, and the article is not', must: 'refuse', press: 'Power is back/Like', meanwhile: "$('section > div + div').remove(); $('section').innerHTML = $('section').innerHTML.replace('Like', 'Liked')", html: ARTICLE },
  { what: 'rows whose buttons stand alone in boxes are built anew', must: 'press', press: 'Omar/Answer', meanwhile: "stage.innerHTML += ''", html: ['Omar', 'Lena', 'Tom'].map(name => `<section><b>${name}</b><p>Lunch at noon?</p><div><div style="cursor: pointer">Answer</div></div></section>`).join('') },
  { what: 'rows with two things to press beside each other are built anew', must: 'press', press: 'Omar/2 replies', meanwhile: "stage.innerHTML += ''", html: ['Omar', 'Lena', 'Tom'].map(name => `<section><b>${name}</b><p>Lunch at noon?</p><div><button>👍 3</button><div style="cursor: pointer">2 replies</div></div></section>`).join('') },
  { what: 'a card goes to another column, where one has the same label', must: 'press', press: 'Office Write the report', meanwhile: "$('nav + nav').append($('#it')); stage.innerHTML += ''", html: `<nav><h2>Doing</h2>${note('Urgent', 'Repair the crane')}${note('Office', 'Write the report', 'it')}</nav><nav><h2>Done</h2>${note('Office', 'Call the insurance')}${note('Home', 'Clean')}</nav>` },
  { what: 'a list that is called as if it told how things stand', must: 'press', press: 'Done/Add a card', meanwhile: "$('div').append($('div + div p')); stage.innerHTML += ''", html: ['To do', 'Done'].map(name => `<div><h2>${name}</h2><p>Paint the ${name === 'Done' ? 'gate' : 'wall'}</p><p>Clean the ${name === 'Done' ? 'attic' : 'shed'}</p><button onclick="got = ${name === 'Done' ? 0 : 8}">Add a card</button></div>`).join('') },
  { what: 'somebody pays again what has gone through by now', must: 'refuse', asks: 'payment', press: 'Pay again', meanwhile: "fill('i', 'Completed')", html: '<h3>To Ann</h3><i>Failed</i> <button>Pay again</button>' },
  { what: 'two signs in each row, and the list closes up', must: 'refuse', press: 'Menu/✕ Delete', meanwhile: "fill('b', 'Banner', 'Card')", html: `<ul>${['Menu', 'Banner', 'Card'].map(name => `<li><b>${name}</b> <span title="Edit" onclick="0" style="cursor: pointer">✎</span> <span title="Delete" onclick="0" style="cursor: pointer">✕</span></li>`).join('')}</ul>` },
  { what: 'two signs in each row that is built anew', must: 'press', press: 'Menu/✕ Delete', meanwhile: "stage.innerHTML += ''", html: `<ul>${['Menu', 'Banner', 'Card'].map(name => `<li><b>${name}</b> <span title="Edit" onclick="0" style="cursor: pointer">✎</span> <span title="Delete" onclick="0" style="cursor: pointer">✕</span></li>`).join('')}</ul>` },
  { what: 'a row that begins with a bin is built anew', must: 'press', press: '🗑 Bremen Mainz', meanwhile: "stage.innerHTML += ''", html: ['Bremen', 'Berlin', 'Kiel'].map(name => `<div style="cursor: pointer"><span style="cursor: pointer" title="Delete" onclick="got = 8">🗑</span> <div><div>${name}</div><div>Mainz</div></div></div>`).join('') },
  { what: 'the next question of a quiz', must: 'refuse', press: 'True', meanwhile: "turn('p', 700, 'Is Oslo in Norway?', 'Are bees birds?')", html: '<h2>Quiz</h2><section><p>Is iron a metal?</p><button>True</button> <button>False</button></section>' },
  { what: 'slides that lie beside each other take turns', must: 'press', press: 'Add to cart', meanwhile: "let at = 0; const next = () => ($('.slide').parentElement.style.translate = at++ % 2 ? '0px' : '-300px'); next(); timers.push(setInterval(next, 900))", html: SLIDES },
  { what: 'slides that lie upon each other take turns', must: 'press', press: 'Add to cart', meanwhile: "let at = 0; const next = () => { at++; document.querySelectorAll('.slide').forEach((one, its) => (one.style.cssText = 'position: absolute; inset: 0; visibility: ' + (at % 2 === its ? 'visible' : 'hidden'))); }; next(); timers.push(setInterval(next, 900))", html: SLIDES },
  { what: 'slides with plain titles come round again whose buttons are called otherwise', must: 'press', press: 'Shop garden', meanwhile: "turn('b', 700, 'New in: Oak', 'Summer sale'); turn('button', 700, 'Discover oak', 'Shop garden')", html: `<b>Summer sale</b><button onclick="got = this.textContent === 'Shop garden' ? 0 : 9">Shop garden</button>` },
  { what: 'slides whose titles are plain text', must: 'press', press: 'Claim', first: "let at = 0; timers.push(setInterval(() => fill('b, p', ...(++at % 2 ? ['The Storm', 'Winds by the sea'] : ['The Lighthouse', 'A film by the sea'])), 700)); $('button').onclick = () => (got = at % 2 ? 8 : 0)", html: '<section><b>The Lighthouse</b><p>A film by the sea</p><button>Claim</button></section>' },
  { what: 'the next order of the same name takes its place', must: 'press', press: 'Order 905/Cancel', first: "for (const one of document.querySelectorAll('button')) one.onclick = () => (got = one.parentElement.textContent.includes('905') ? 0 : 8)", meanwhile: "fill('i', 'Order 906', 'Order 905'); fill('b', 'Ann Berg', 'Ann Berg')", html: '<ul><li><b>Ann Berg</b> <i>Order 905</i> <button>Cancel</button></li><li><b>Tom Reed</b> <i>Order 904</i> <button>Cancel</button></li></ul>' },
  { what: 'a mail has gone, and another one of hers stands there', must: 'refuse', press: 'Ann/Delete', meanwhile: "fill('i', 'The contract', 'Rent')", html: '<ul><li><b>Ann</b> <i>Lunch?</i> <button>Delete</button></li><li><b>Tom</b> <i>Boat</i> <button>Delete</button></li></ul>' },
  { what: 'a minute goes by in rows that are called the same', must: 'press', press: '4 min ago/Delete', meanwhile: "fill('i', ...[5, 4, 3].map(age => age + ' min ago'))", html: BUILDS },
  { what: 'the same, built anew', must: 'refuse', press: '4 min ago/Delete', meanwhile: "fill('i', ...[5, 4, 3].map(age => age + ' min ago')); stage.innerHTML += ''", html: BUILDS },
  { what: 'a link of a tape that was built anew', must: 'press', press: 'Gold', meanwhile: "stage.innerHTML += ''; for (const one of document.querySelectorAll('a')) one.onclick = () => false", html: '<p><a href="/gold">Gold</a> <a href="/oil">Oil</a> <a href="/gold">Gold</a></p>' },
  { what: 'another link to the same place', must: 'refuse', press: 'Quick view', meanwhile: "stage.innerHTML = stage.innerHTML.replace('Quick view', 'Compare'); for (const one of document.querySelectorAll('a')) one.onclick = () => false", html: '<p><a href="/chair">Red chair</a> <a href="/chair">Quick view</a></p>' },
  { what: 'live lines go on above what shows more of them', must: 'press', press: 'Show more', meanwhile: "turn('p', 600, 'Foul', 'Goal', 'Throw-in'); turn('i', 600, 'Corner', 'Foul', 'Goal')", html: '<p>Goal</p><i>Kick-off</i> <button>Show more</button>' },
  { what: 'news beside a live price come round again', must: 'press', press: 'New alert', meanwhile: "turn('p', 700, 'Gold falls', 'Oil is up'); fill('b', '44 €')", html: '<b>40 €</b><p>Oil is up</p><button>New alert</button>' },
  { what: 'a part is built anew with each of its texts', must: 'press', press: 'Details', meanwhile: "timers.push(setInterval(() => (stage.innerHTML = stage.innerHTML.replace(/Sun|Rain|Fog/, is => ({ Sun: 'Rain', Rain: 'Fog', Fog: 'Sun' })[is])), 700)); stage.innerHTML = stage.innerHTML.replace('Sun', 'Rain')", html: '<h3>Harbour</h3><p>Sun</p><button>Details</button>' },
  { what: 'somebody else is shown each time', must: 'refuse', press: 'Follow', meanwhile: "turn('b', 700, 'Tom', 'Eva')", html: '<b>Ann</b><button>Follow</button>' },
  { what: 'offers that turn beside what opens them', must: 'refuse', press: 'View', meanwhile: "turn('b', 700, 'Free delivery', 'Two for one')", html: '<b>A gift for you</b><button>View</button>' },
  { what: 'others buy it, too', must: 'press', press: 'Add to cart', meanwhile: "turn('i', 500, 'Tom bought it', 'Eva bought it')", html: '<main><h1>Oak table</h1><div>€249</div><button>Add to cart</button><div><i>Mia bought it</i></div></main>' },
  { what: 'the next thing at the same price', must: 'refuse', press: 'Add to cart', meanwhile: "turn('b', 500, 'Chair', 'Sofa')", html: '<main><h1>All for one price</h1><b>Lamp</b><div>€249</div><button>Add to cart</button></main>' },
  { what: 'offers turn above what is ordered', must: 'press', asks: 'payment', press: 'Place order', meanwhile: "turn('i', 500, 'Free returns', 'Two for one')", html: '<i>New: oak</i><h2>Checkout</h2><p>Oak table</p><p>Total €249</p><button>Place order</button>' },
  { what: 'a filter writes itself into the address', must: 'press', press: 'Oak, Under 100', got: 2, html: `<h2>Tables</h2><button onclick="history.pushState({}, '', '?wood=oak')">Oak</button> <button>Under 100</button>` },
  { what: 'another thing at the same price further up', must: 'refuse', press: 'Add to cart', meanwhile: "fill('b', 'Sofa')", html: '<h1>Deals of the day</h1><b>Lamp</b><p>Ready to use</p><p>Free delivery</p><p>From our own workshop</p><p>€249</p><button>Add to cart</button>' },
  { what: 'another time with a title', must: 'refuse', press: '18:00', meanwhile: "fill('button', '21:00')", html: '<h3>Your table</h3><button title="Choose this time">18:00</button>' },
  { what: 'a new order on top whose state is its title', must: 'press', press: 'Oak table/Change address', meanwhile: "fill('h3', 'Processing', 'Processing'); fill('b', 'Bed', 'Oak table'); fill('i', 'B', 'O')", html: '<ul><li><h3>Processing</h3><b>Oak table</b> <button onclick="got = 8">Change address</button></li><li><h3>Delivered</h3><b>Lamp</b> <i></i><button>Change address</button></li></ul>' },
  { what: 'a part is built anew by each press in it', must: 'press', press: 'Compare, Help', got: 2, html: `<div onclick="setTimeout(() => (this.innerHTML += ''), 30)"><h2>Plan</h2><button>Compare</button> <button>Help</button></div>` },
  { what: 'slides without prices', must: 'refuse', press: 'Add to cart', meanwhile: "turn('h3', 700, 'Sofa', 'Lamp')", html: '<h3>Red chair</h3><button>Add to cart</button>' },
  { what: 'slides of what is bought at once', must: 'refuse', press: 'Buy', meanwhile: "turn('h3', 700, 'Sofa', 'Lamp')", html: '<h3>Red chair</h3><button>Buy</button>' },
  { what: 'a slide named below its heart', must: 'refuse', press: 'Add to favourites', meanwhile: "fill('h3, i', 'Sofa', '900 €')", html: '<h2>Our offers</h2><p>Hand-picked for you</p><div><div><span>Sale</span><button>Add to favourites</button></div><h3>Red chair</h3><i>99 €</i></div>' },
  { what: 'the next picture below its tools', must: 'refuse', press: 'Delete', meanwhile: "fill('p', 'Sea in Oslo')", html: '<h1>Summer</h1><div><button>Like</button> <button>Delete</button></div><p>Ann on a boat</p>' },
  { what: 'another album above a title of its own', must: 'refuse', press: 'Delete', meanwhile: "fill('h2', 'Papers')", html: '<h2>Photos</h2><h3>Details</h3><p>Shared with Tom</p><p>Made by Mia</p><p>In Bremen</p><p>With a camera</p><button>Delete</button>' },
  { what: 'a link leads elsewhere', must: 'refuse', press: 'Read more', meanwhile: "$('a').href = '/two'", html: '<a href="/one">Read more</a>' },
  { what: 'a link is called otherwise', must: 'press', press: '12 comments', meanwhile: "fill('a', '13 answers')", html: '<p>One</p> <a href="/one">12 comments</a>' },
  { what: 'a form with fields called like its own members', must: 'refuse', press: 'Yes', meanwhile: "fill('p', 'Delete all files?')", html: '<form><input type="hidden" name="childNodes"><input type="hidden" name="parentElement"><p>Keep your files?</p> <button type="button">Yes</button></form>' },
  { what: 'the page has gone elsewhere, and keeps its menu', must: 'refuse', press: 'Offers, Menu', got: 1, html: `<button onclick="go('/offers')">Offers</button> <button>Menu</button>` },

  { what: 'a mail form saves itself, and new mails come', must: 'press', asks: 'publish', press: 'Send', meanwhile: "fill('i', 'saved 1 minute ago'); add('ul', '<li>Shop: Your order</li>')", html: '<ul><li>Ann: Lunch?</li></ul><div><h3>New mail</h3><input aria-label="To" value="Ann"> <i>saved 5 seconds ago</i> <button>Send</button></div>' },
  { what: 'others look at it', must: 'press', asks: 'payment', press: 'Book now', meanwhile: "fill('p', '9 people are looking')", html: '<h3>Room for two</h3><p>12 people are looking</p> <button>Book now</button>' },
  { what: 'prices go on behind a box', must: 'press', asks: 'payment', press: 'Leave bid', meanwhile: "fill('b', '€ 900')", html: '<p>Clock</p><b>€ 380</b><div role="dialog"><h2>Lot 46</h2><p>Sugar bowl</p><button>Leave bid</button></div>' },
  { what: 'a bid behind a box', must: 'refuse', asks: 'payment', press: 'Place bid', meanwhile: "fill('b', '€ 900')", html: '<p>Clock</p><b>€ 38</b><div role="dialog"><h2>Are you sure?</h2><p>Lot 46</p><button>Place bid</button></div>' },
  { what: 'a price behind a box', must: 'refuse', asks: 'payment', press: 'Book now', meanwhile: "fill('b', '€ 900')", html: '<p>One night</p><b>€ 380</b><div role="dialog"><h2>Are you sure?</h2><p>Room for two</p><button>Book now</button></div>' },
  { what: 'a tip for somebody else', must: 'refuse', asks: 'payment', press: '€2', meanwhile: "fill('p', 'Tip Tom')", html: '<h3>Arriving</h3><p>Tip Ana</p><button>€1</button> <button>€2</button>' },
  { what: 'a tip while the courier comes', must: 'press', asks: 'payment', press: '€2', meanwhile: "fill('p', 'Arrives in 3 min')", html: '<h3>Tip Ana</h3><p>Arrives in 4 min</p><button>€1</button> <button>€2</button>' },
  { what: 'another train of the same price', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('p', 'Train 19:17')", html: TRAIN },
  { what: 'a price moves a little', must: 'press', asks: 'payment', press: 'Pay', meanwhile: "fill('p', 'Train 08:17', '41 €')", html: TRAIN },
  { what: 'another price', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('p', 'Train 08:17', '400 €')", html: TRAIN },
  { what: 'another price in crowns', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('p', 'Train 08:17', '400 kr')", html: TRAIN.replace('€', 'kr') },
  { what: 'a price that nobody can read any more', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('p', 'Train 08:17', 'as agreed')", html: TRAIN },
  { what: 'a fee comes', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "add('p', '<i>, fee 20 €</i>')", html: TRAIN },
  { what: 'another sum behind a count and a price', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('b', '2', '€ 19.00', '€ 380.00')", html: '<p>Seats <b>2</b> <b>€ 19.00</b> <b>€ 38.00</b></p><button>Pay</button>' },
  { what: 'another sum before its cents', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('b', '380')", html: '<h3>Lamp</h3><p><b>38</b><i>,</i><u>99</u> €</p><button>Pay</button>' },
  { what: 'another sum behind a count, before its currency', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('b', '48')", html: '<h3>Lamp</h3><p><i>9</i> <b>38</b> <u>€</u></p><button>Pay</button>' },
  { what: 'prices of gold while one signs up', must: 'press', asks: 'submit_form', press: 'Sign up', meanwhile: "fill('b', '2,900 $')", html: '<h3>Your account</h3><p>Gold <b>2,310 $</b></p><button>Sign up</button>' },
  { what: 'another price above days with dots', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('b', '400 €')", html: '<div><b>40 €</b><div><p>12.–14. Juni</p><p>Zimmer 4</p><button>Pay</button></div></div>' },
  { what: 'another price of what is only confirmed', must: 'refuse', asks: 'submit_form', press: 'Confirm', meanwhile: "fill('i', '400 €')", html: '<h3>To Berlin</h3><p>Train 08:17</p><i>40 €</i> <button>Confirm</button>' },
  { what: 'another price on the button itself', must: 'refuse', asks: 'payment', press: 'Pay 40 €', meanwhile: "fill('button', 'Pay 400 €')", html: '<h3>To Berlin</h3><button>Pay 40 €</button>' },
  { what: 'an offer above the title of what names its own price', must: 'press', asks: 'payment', press: 'Rent €3.99', first: "fill('p', '40 titles under €3')", meanwhile: "fill('p', 'Join by Sunday')", html: FILMS },
  { what: 'a fee comes beside what names its own price', must: 'refuse', asks: 'payment', press: 'Rent €3.99', meanwhile: "fill('i', 'Drama, and €9 a month')", html: FILMS },
  { what: 'a total comes that is not the price on the button', must: 'refuse', asks: 'payment', press: 'Rent €3.99', meanwhile: "fill('p', 'Total €39.90')", html: FILMS },
  { what: 'another account gets it', must: 'refuse', asks: 'payment', press: 'Transfer', meanwhile: "fill('p', 'Account 87654321')", html: '<h3>Your transfer</h3><p>Account 12345678</p><b>To Ann</b><i>Rent</i><u>40 €</u> <button>Transfer</button>' },
  { what: 'another audience', must: 'refuse', asks: 'publish', press: 'Share', meanwhile: "$('select').value = 'All'", html: '<h3>My trip</h3><select aria-label="Who"><option>Friends</option><option>All</option></select> <button>Share</button>' },
  { what: 'other lots rise below a bid', must: 'press', asks: 'payment', press: 'Place bid', first: "fill('i', '345 €')", meanwhile: "fill('i', '350 €', '70 €')", html: '<div>Current bid</div><div>€ 210.00</div><div>10 bids · minimum next bid € 215.00</div><div>Ends in <b>12:40</b></div><button>Place bid</button> <button>Watch this lot</button><p>33 people are watching</p><div>Also ending soon</div><div><div><a href="/1">Sextant</a> <i>340 €</i></div><div><a href="/2">Oil lamp</a> <i>55 €</i></div></div>' },
  { what: 'offers under a title without a mark', must: 'press', asks: 'payment', press: 'Pay now', first: "fill('b, i', 'Swan Lake', '20 June, from 55 €')", meanwhile: "fill('b, i', 'Jazz night', '23 June, from 28 €')", html: '<div><div>Your order</div><div><div>2 × Stalls</div><div>96 €</div></div><div><div>Total</div><div>96 €</div></div><div><button>Pay now</button></div><div>You may also like</div><div><b>Hamlet</b><div><i>18 June, from 42 €</i></div><div role=button>See dates</div></div></div>' },
  { what: 'offers change beside a total in another column', must: 'press', asks: 'payment', press: 'Pay now', meanwhile: "fill('i', '55 €')", html: '<main><h3>Your details</h3><p>Mia Stone</p><button>Pay now</button></main><aside><h3>Your order</h3><p>Total <b>96 €</b></p><h3>You may also like</h3><p>Hamlet <i>42 €</i></p></aside>' },
  { what: 'a total in another column', must: 'refuse', asks: 'payment', press: 'Pay now', meanwhile: "fill('b', '960 €')", html: '<main><h3>Your details</h3><p>Insurance 4.90 €</p><p>By post 3.50 €</p><button>Pay now</button></main><aside><h3>Your order</h3><p>Total <b>96 €</b></p></aside>' },
  { what: 'the first of two things, each with a title', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('b', '990 €')", html: '<h3>Your order</h3><ul><li><h4>Red chair</h4><b>99 €</b></li><li><h4>Lamp</h4><b>20 €</b></li></ul><button>Pay</button>' },
  { what: 'another date above a title of its own', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('p', 'Saturday, 21:30')", html: '<h2>The Winter Tale</h2><p>Saturday, 19:30</p><h3>Your order</h3><p>Total 96 €</p><button>Pay</button>' },
  { what: 'a total of several things in another column', must: 'refuse', asks: 'payment', press: 'Pay now', meanwhile: "fill('b', '960 €')", html: '<main><h3>Your details</h3><p>Insurance 4.90 €</p><button>Pay now</button></main><aside><p>Total (2 items) <b>96 €</b></p></aside>' },
  { what: 'a price with a sign of its own behind a count', must: 'refuse', asks: 'payment', press: 'Pay', meanwhile: "fill('b', '380.00')", html: '<p>Seats <i>2</i> <u>$</u><b>38.00</b></p><button>Pay</button>' },
  { what: 'the price of a plan above its terms', must: 'refuse', asks: 'payment', press: 'Subscribe', meanwhile: "fill('b', '99.90 €')", html: '<div><h3>Premium</h3><b>9.99 €</b></div><div><p>You agree to our terms.</p><p>Cancel any time.</p><button>Subscribe</button></div>' },
  { what: 'another list below what clears it', must: 'refuse', press: '全部清除', meanwhile: "fill('b', '已存的银行卡')", html: '<b>最近搜索</b><p>红色椅子</p><button>全部清除</button>' },
  { what: 'others bid beside what is bought at once', must: 'press', asks: 'payment', press: 'Buy it now for €900', meanwhile: "fill('b', '€560')", html: '<h3>Clock</h3><p>Current bid <b>€500</b></p><button>Buy it now for €900</button>' },
  { what: 'a delivery that costs more, beside bids', must: 'refuse', asks: 'payment', press: 'Buy it now for €900', meanwhile: "fill('b', '€95')", html: '<h3>Clock</h3><p>No bids yet</p><p>Delivery <b>€5</b></p><button>Buy it now for €900</button>' },
  { what: 'a free letter beside prices', must: 'press', asks: 'payment', press: 'Subscribe', meanwhile: "fill('i', 'Gold 2,900 $')", html: '<div><i>Gold 2,310 $</i></div><div><h3>Morning letter</h3><input aria-label="Your e-mail"> <button>Subscribe</button></div>' },
  { what: 'the price rises below a bid of their own', must: 'press', asks: 'payment', press: 'Most=900, Place bid', meanwhile: "fill('b', '€ 260')", html: '<h3>Clock</h3><p>Current bid <b>€ 210</b></p><input aria-label="Most"> <button>Place bid</button>' },
  { what: 'the price rises with the press itself', must: 'refuse', asks: 'payment', press: 'Bid € 210', meanwhile: "addEventListener('pointerdown', () => fill('button', 'Bid € 260'), { capture: true, once: true })", html: '<h3>Clock</h3><p>Ends soon</p><button>Bid € 210</button>' },
  { what: 'another price than was read, before anybody is asked', must: 'refuse', press: 'Pay 40 €', meanwhile: "fill('button', 'Pay 400 €')", html: '<h3>To Berlin</h3><button>Pay 40 €</button>' },
  { what: 'the price rises a little before the question and after it', must: 'refuse', asks: 'payment', press: 'Bid € 500', first: "fill('button', 'Bid € 510')", meanwhile: "fill('button', 'Bid € 520')", html: '<h3>Clock</h3><p>Ends soon</p><button>Bid € 500</button>' },
  { what: 'the price on the button rises above a sum that is for another one', must: 'refuse', asks: 'payment', press: 'Most=900, Bid € 210', meanwhile: "fill('button', 'Bid € 260')", html: '<h3>Clock</h3><p>Ends soon</p><button>Bid € 210</button> <input aria-label="Most"> <button>Leave bid</button>' },
  { what: 'a price in a row rises below such a sum', must: 'refuse', asks: 'payment', press: 'Most=900, Globe/Place bid', meanwhile: "fill('b', '260 €')", html: '<h3>Clock</h3><p>Ends soon</p><input aria-label="Most"> <button>Leave bid</button><ul><li>Globe <b>210 €</b> <button>Place bid</button></li><li>Chairs <b>80 €</b> <button>Place bid</button></li></ul>' },
  { what: 'the price rises below a sum that has a button of its own', must: 'refuse', asks: 'payment', press: 'Most=900, Place bid', meanwhile: "fill('b', '260 €')", html: '<h3>Clock</h3><p>Current bid <b>210 €</b></p><input aria-label="Most"> <button>Leave bid</button> <button>Place bid</button>' },
  { what: 'the price rises, and no sum was written', must: 'refuse', asks: 'payment', press: 'Place bid', meanwhile: "fill('b', '€ 260')", html: '<h3>Clock</h3><p>Current bid <b>€ 210</b></p><input aria-label="Most"> <button>Place bid</button>' },
  { what: 'a link stands beside prices that change', must: 'press', asks: 'payment', press: 'Buy a gift card', meanwhile: "fill('p', 'From 300 €')", html: '<a href="/cards">Buy a gift card</a><p>From 50 €</p>' },
  { what: 'prices move below the bar that it stands in', must: 'press', asks: 'payment', press: 'Top up', meanwhile: "fill('td', '300 €')", html: '<header>Tradewind <button>Top up</button></header><table><tr><td>120 €</td></tr></table>' },
  { what: 'what people say changes while one signs up', must: 'press', asks: 'submit_form', press: 'Sign up', meanwhile: "turn('q', 900, 'So quick!', 'My chair is great')", html: '<q>Best shop in town</q><button>Sign up</button>' },
  { what: 'a headline types itself above what is ordered', must: 'press', asks: 'payment', press: 'Book now', meanwhile: "turn('h2', 120, 'We build', 'We build web', 'We build web shops', 'We')", html: '<h2>We build</h2><button>Book now</button>' },
  { what: 'slides above what is bought come round again', must: 'press', asks: 'payment', press: 'Buy', meanwhile: "turn('h3', 700, 'Sofa', 'Lamp', 'Red chair')", html: '<h3>Red chair</h3><button>Buy</button>' },
  { what: 'the next one of a queue that goes on by itself', must: 'refuse', asks: 'submit_form', press: 'Confirm', meanwhile: "turn('h3', 900, 'Tom', 'Eva')", html: '<h3>Ann</h3><button>Confirm</button>' },
  { what: 'a row with a box of its own comes above', must: 'press', asks: 'publish', press: 'Send photos', meanwhile: "$('ul').insertAdjacentHTML('afterbegin', '<li><input type=checkbox> Plan the trip</li>')", html: '<input aria-label="New task"><ul><li><input type="checkbox" aria-label="Buy milk" checked> Buy milk</li><li><input type="checkbox" aria-label="Send photos"> Send photos</li></ul>' },
  { what: 'an answer that is written', must: 'press', asks: 'publish', press: 'Reply', html: '<textarea aria-label="Answer">Yes</textarea> <button>Reply</button>' },
  { what: 'somebody is invited by their address', must: 'press', asks: 'publish', press: 'Invite', html: '<h2>Members</h2><label>Email <input type="email" value="ann@example.org"></label> <button>Invite</button>' },
  { what: 'a comment that an editor draws beside its field', must: 'press', asks: 'publish', press: 'Comment', html: '<div style="height: 0; overflow: hidden"><textarea></textarea></div><pre>Well done</pre> <button>Comment</button>' },
  { what: 'the page gives a draft its address', must: 'press', asks: 'publish', press: 'Send', meanwhile: "history.replaceState({}, '', '/drafts/4')", html: CHAT },
  { what: 'she writes once more, and goes', must: 'press', asks: 'publish', press: 'Send', meanwhile: "add('main', '<p>Are you there?</p>'); fill('i', 'offline')", html: CHAT },
  { what: 'the person opens another conversation', must: 'refuse', asks: 'publish', press: 'Send', meanwhile: "go('/tom'); fill('h2, main p', 'Tom', 'Lunch?')", html: CHAT },
  { what: 'another one in which all reads the same', must: 'refuse', asks: 'publish', press: 'Send', meanwhile: "go('/tom')", html: CHAT },
  { what: 'another one in a page without addresses', must: 'refuse', asks: 'publish', press: 'Send', meanwhile: "fill('h2, main p', 'Tom', 'Lunch?')", html: CHAT },
  { what: 'the person looks at another one, and comes back', must: 'press', asks: 'publish', press: 'Send', meanwhile: "const [url, html] = [location.href, stage.innerHTML]; go('/tom'); stage.innerHTML = 'Tom'; go(url); stage.innerHTML = html", html: CHAT },
  { what: 'another draft', must: 'refuse', asks: 'publish', press: 'Send', meanwhile: "$('textarea').value = 'ok see you'", html: CHAT },

  // What the assistant does from one look.
  { what: 'months are paged through', must: 'press', press: '›, ›, ›', got: 3, html: `<h2>March</h2> <button onclick="fill('h2', { March: 'April', April: 'May', May: 'June' }[$('h2').textContent])">›</button>` },
  { what: 'hints change while a form is filled in', must: 'press', press: 'Name=Mia, Town=Bremen, Next', html: `<h2>Your visit</h2><p><input aria-label="Name" oninput="fill('i', 'Looks good')"> <i>Please tell your name</i></p><p><input aria-label="Town" oninput="fill('b', 'We know this one')"> <b>Please choose a town</b></p><button>Next</button>` },
  { what: 'a voucher is applied', must: 'press', press: 'Voucher=SUMMER, Apply', html: '<h3>Your order</h3><p><label>Voucher <input></label> <button>Apply</button></p>' },
  { what: 'a choice changes the words beside it', must: 'press', press: 'Yearly, Go on', got: 2, html: `<h2>Your plan</h2><input type="radio" aria-label="Yearly" onclick="fill('p', 'Billed once a year')"><p>Billed each month</p> <button>Go on</button>` },
  { what: 'a choice costs something', must: 'press', asks: 'payment', press: 'Express, Pay', got: 2, html: `<input type="radio" aria-label="Express" onclick="fill('p', 'Total 49 €')"><div><p>Total 40 €</p></div> <button>Pay</button>` },
  { what: 'rows are counted up', must: 'press', press: 'Bread/+, Bread/+, Milk/+', got: 3, html: '<ul><li>Bread <b>0</b> <button onclick="this.previousElementSibling.textContent++">+</button></li><li>Milk <b>0</b> <button onclick="this.previousElementSibling.textContent++">+</button></li></ul>' },
  { what: 'the rest moves up once a mail is deleted', must: 'press', press: 'Ann/Delete, Tom/Delete', got: 2, html: MAILS },
  { what: 'what was done is not undone', must: 'refuse', press: 'Ann/Follow, Ann/Follow', got: 1, html: `<ul><li>Ann <button onclick="this.textContent = 'Following'">Follow</button></li><li>Tom <button>Follow</button></li></ul>` },
];

/** Whether a press on each asks the person first. */
const ASKS_NOTHING = `
  <a href="/flights">Book flights</a> <a href="/cars">Rent a car</a> <a href="/menu">Order online</a> <a href="/join">Sign up</a> <a href="/cart">Check out</a>
  <button role="tab">Payments</button> <input type="radio" aria-label="Pay by card"> <button>Add to cart</button>
  <button>Reply</button> <button>New transfer</button> <button>Payment history</button> <button>Proceed to checkout</button>
  <button>Order 17</button> <button>Book list (120)</button> <input placeholder="Write a comment"> <textarea aria-label="Reply to Ann"></textarea>
  <button data-bs-toggle="dropdown">Submit as</button> <button aria-haspopup="menu">Export</button> <div role="button" aria-haspopup="true">Pay with</div>`;
const ASKS = `
  <a href="/pay">Pay now</a> <a href="/order">Place order</a> <a href="/card">Top up</a> <button>Book now</button> <button>Order</button> <button>Send</button>
  <a href="#">Book now</a> <a href="/book" onclick="0">Book now</a> <a href="/book" data-method="post">Book now</a>
  <p>€61</p><button title="Pay now">💳</button> <button title="Place order">✓</button> <button title="Send">➤</button>
  <button>Order · €19</button> <button>Reserve – $45</button> <button>Order for US$ 24</button>
  <button>Order · 1.234,56 €</button> <button>Order · 49 kr</button> <button>Reserve – 1 200 zł</button> <button>Book · kr. 300</button> <button>Order ¥1,200</button> <button>Sell</button> <input type="text" aria-label="Send money"> <button>Apply</button>
  <form><textarea hidden></textarea><button aria-haspopup="true">Go</button></form> <button aria-haspopup="dialog">Order</button>
  <div role="button" tabindex="0" aria-haspopup="true"><button tabindex="-1">Send</button><i>▾</i></div>`;

/** Beside an offer, what it is called by orders it. */
const RIDES_ASK =
  '<ul><li><b>Comfort</b> 5 min €15.90</li><li><b>Green</b> 7 min €12.54</li></ul><p>Visa 4421</p><button>Request Comfort</button><button>Book Green</button>';
const RIDES_ASK_NOTHING =
  '<p>Comfort €15.90</p><button>Order tracking</button><button>Book preview</button><button>Request time off</button><button>Order updates</button>';

/** A price alone does what the words above it say. */
const AMOUNTS_ASK = `
  <div><h3>Arriving in 4 min</h3><p>Ana, grey van</p><p>Tip Ana</p><button>€1</button><button>€2</button></div>
  <div><h3>Add a tip</h3><p>All of it goes to your courier</p><button>2 €</button></div>
  <div><p>Make a donation</p><button>$10</button></div><div><p>How much would you like to give?</p><button>$10</button></div>
  <div><p>Top up your card</p><button>20 kr</button></div><div><p>Pay Ana</p><button>€5</button></div>
  <div><p>Current bid</p><b>€160</b><button>€164</button></div><div><p>打赏作者</p><button>¥5</button></div>
  <div><p>Pay the driver</p><button>€9</button></div><div><p>Pay your bill</p><button>€45</button></div>`;
const AMOUNTS_ASK_NOTHING = `
  <div><p>Tip: Tuesdays cost less</p><h3>June</h3><ul><li>11 <button>€45</button></li><li>12 <button>€48</button></li></ul></div>
  <div><p>Book now, pay later</p><button>€120</button><button>€95</button></div><div><p>Insider tip</p><button>€80</button></div>
  <div><p>Price up to</p><button>€50</button></div><div><h3>Red chair</h3><p>Pay later or in 3 parts</p><button>€99</button></div>
  <div><p>Pay per night</p><button>€45</button></div><div><p>Pay monthly</p><button>€45</button></div><div><p>货到付款</p><button>¥45</button></div>
  <div><p>Donate</p><a href="/give">€10</a><input type="radio" aria-label="€20"></div>`;

/** What only answers means what is asked beside it. "Apply" sends what is written there, and no filters. */
const ANSWERS_ASK = `
  <div role="dialog"><h2>Upgrade to Pro?</h2><div><p>You pay <b>€4.00</b> a month from today.</p></div><div><button>OK</button></div></div>
  <div role="dialog"><h2>Place this order?</h2><ul><li>Red chair</li><li>Lamp</li><li>Friday</li></ul><p>€61.00</p><button>Yes</button></div>
  <div><div>Publish this page?</div><div><span><button>Yes</button></span></div></div>
  <ul><li><h3>Web developer</h3><p>Bremen</p><button>Apply</button></li></ul>`;
const ANSWERS_ASK_NOTHING = `
  <div role="dialog"><h2>Pay <b>€12.00</b> to Ann Berg?</h2><button>Cancel</button><button>Not now</button></div>
  <div role="dialog"><h2>You have paid €12.00</h2><button>OK</button></div>
  <div><p>Delete this post?</p><button>Yes</button></div><div><p>Publish this page?</p><button>No</button></div>
  <div><h2>Your basket</h2><p>€49</p><label><input type="checkbox"> Gift wrap?</label><button>Continue</button></div>
  <div><h2>Filters</h2><label><input type="checkbox"> Red</label><input aria-label="Up to"><div><div><button>Apply</button></div></div></div>`;

/** Of the page: its own functions, which its cases use, too. */
type Tools = { got: number; show(html: string): void };

/** `Name`, or `words of its row/Name`. */
function aim(seen: JsonRecord, target: string) {
  const [element = '', row = ''] = target.split('/').reverse();
  return { element, ref: refBeside(seen, row, element) };
}

/** What is refused is waited for before. */
const AT_ONCE = 4;

test('the assistant presses what it has read, and a yes is for what the person was asked about', async () => {
  const wrong: string[] = [];
  const expect = (what: string, found: unknown, wanted: unknown, answer: unknown = '') => {
    if (found !== wanted) wrong.push(`${what}: ${found}, not ${wanted}. ${JSON.stringify(answer)}`);
  };
  const { isSame, movedTo } = makeComparing(PRICE, LONG_NUMBER);
  for (const [what, must, then, now, later = now] of CASES.filter(one => Array.isArray(one))) {
    const [moved, next] = [movedTo(then, now), movedTo(then, later)];
    const changes = Object.entries(moved?.near ?? {});
    const isMoving = !moved?.isSlide && changes.every(([text, come]) => next?.near[text] !== come);
    const isPressed = isSame(then, now) || (moved !== null && (changes.length === 0 || isMoving));
    expect(what, isPressed ? 'press' : 'refuse', must);
  }

  const open = () => openHands(`http://127.0.0.1:${site.port}/same`, { standsMs: 1_200 });
  type Page = Awaited<ReturnType<typeof open>>['page'];
  const show = (page: Page, html: string) => page.evaluate(html => (globalThis as unknown as Tools).show(html), html);
  const isRefused = ({ outcome, message }: JsonRecord) =>
    outcome === 'failed' && /browser\.snapshot/.test(String(message));

  const left = CASES.filter(one => 'html' in one);
  async function tryThose() {
    await using hands = await open();
    const { page, act } = hands;
    const got = () => page.evaluate(() => (globalThis as unknown as Tools).got);
    const happens = (what: string) => page.protocol('Runtime.evaluate', { expression: `{ ${what} }` });
    for (let one = left.shift(); one; one = left.shift()) {
      const { what, must, html, press, first = '', meanwhile = '', asks, isAskedBefore, got: times } = one;
      // Asked here, or by the Runner before the call came.
      for (const isHere of !asks ? [true] : isAskedBefore ? [false] : [true, false]) {
        await show(page, html);
        const seen = await act('snapshot');
        await happens(first);
        const steps = press.split(', ');
        const last = aim(seen, steps.pop()!);
        for (const step of steps) {
          const [target = '', text] = step.split('=');
          await (text ? act('type', { ...aim(seen, target), text }) : act('click', aim(seen, target)));
        }
        const call = hands.nextCall();
        if (asks && isHere) expect(what, (await act('click', last, { call }))['category'], asks);
        await happens(meanwhile);
        const answer = await act('click', last, asks ? { call, confirmed: asks } : {});
        const name = `${what}${asks ? `, asked ${isHere ? 'here' : 'before'}` : ''}`;
        expect(name, await got(), times ?? (must === 'press' ? 1 : 0), answer);
        expect(name, must === 'press' ? answer['outcome'] === 'done' : isRefused(answer), true, answer);
      }
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, tryThose));

  await using hands = await open();
  for (const [html, outcome] of [
    [ASKS_NOTHING, 'done'],
    [ASKS, 'confirmation_required'],
    [RIDES_ASK, 'confirmation_required'],
    [RIDES_ASK_NOTHING, 'done'],
    [AMOUNTS_ASK, 'confirmation_required'],
    [AMOUNTS_ASK_NOTHING, 'done'],
    [ANSWERS_ASK, 'confirmation_required'],
    [ANSWERS_ASK_NOTHING, 'done'],
  ] as const) {
    await show(hands.page, html);
    const { text } = await hands.act('snapshot');
    for (const [line, ref] of String(text).matchAll(/.*ref=(e\d+).*/g)) {
      const answer = await hands.act('click', { element: 'it', ref });
      expect(line, answer['outcome'], outcome, answer);
    }
  }
  assert.deepEqual(wrong, []);
});
