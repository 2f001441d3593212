import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Change, Place } from '../lostChange.ts';
import { openConversation, say, wholeAnswer } from '../person.ts';
import { aChoice, aSwitch, button, field, item, listed, place } from './shown.ts';

const open = place('Knowledge');
const memories = listed('Remembered');
const sources = listed('Sources');

export const knowledge: readonly Change[] = [
  {
    name: 'a new memory',
    open,
    async act({ page }) {
      await page.click(button('Add a memory'));
      await page.type('The boat leaks.', field('What to remember'));
      await page.click(button('Save'));
    },
    shown: memories,
    by: /\/v1\/memory$/,
  },
  {
    name: 'a corrected memory',
    open,
    async act({ page }) {
      await page.click(button('More for “The boat leaks.”'));
      await page.click(item('Change'));
      await page.click(field('What to remember'));
      await page.press('Control+a');
      await page.type('The boat is dry.');
      await page.click(button('Save'));
    },
    shown: memories,
    by: /\/memories\/[^/]+$/,
  },
  {
    name: 'a forgotten memory',
    open,
    async act({ page, electron }) {
      await electron.answerMessageBox('Forget');
      await page.click(button('More for “The boat is dry.”'));
      await page.click(item('Forget'));
    },
    shown: memories,
    by: /\/memories\/[^/]+$/,
  },
  {
    name: 'a web page to read',
    open,
    async act({ page }) {
      await page.click(button('Add a source'));
      await page.click(item('Web page…'));
      await page.type('club.example/statutes', field('Address'));
      await page.click('[role="dialog"] button[data-kind="primary"]');
    },
    shown: sources,
    by: /\/sources\/urls$/,
  },
  {
    name: 'a text to read',
    open,
    async act({ page }) {
      await page.click(button('Add a source'));
      await page.click(item('Text…'));
      await page.type('Statutes', field('Title'));
      await page.type('The club meets on Thursdays.', field('Text'));
      await page.click('[role="dialog"] button[data-kind="primary"]');
    },
    shown: sources,
    by: /\/knowledge\/sources$/,
  },
  {
    name: 'a file of a message as a source',
    async open({ page, desk }) {
      const plan = join(desk.folder, 'Plan.pdf');
      writeFileSync(plan, 'A plan');
      await page.click(button('New chat'));
      await page.click(button('Add'));
      await page.click(item('Files…'));
      await page.chooseFiles('input[type=file]', [plan]);
      await page.waitForText('Plan.pdf');
      await say(page, 'Here it is');
      await wholeAnswer(page);
    },
    async act({ page }) {
      await openConversation(page, 'Here it is');
      await page.click(button('Add to your sources, for later answers too'));
      await page.waitFor(() => document.querySelector('[aria-label="Added to your sources"]') !== null);
      // What became of it is known there, however long nobody looked.
      await page.click(button('New chat'));
      await openConversation(page, 'Here it is');
      await page.waitFor(() => document.querySelector('[aria-label="Added to your sources"]') !== null);
    },
    async shown(at) {
      await open(at);
      return sources(at);
    },
    by: /\/attachments$/,
  },
  {
    name: 'a folder of notes connected',
    open,
    async act({ page, electron, desk }) {
      const notes = join(desk.folder, 'notes');
      mkdirSync(notes);
      writeFileSync(join(notes, 'boat.md'), 'It leaks.');
      await electron.answerOpenDialog([notes]);
      await page.click(button('Connect a folder'));
    },
    // What is read there is counted while the window is open.
    shown: async at => (await listed('Notes')(at)).length,
    by: /\/vault\/connect$/,
  },
  aSwitch(open, 'Use memories in answers', /\/memory\/settings$/),
  aSwitch(open, 'Web pages', /\/knowledge\/settings$/),
  aSwitch(open, 'Agents may get in touch by themselves', /\/contact-preferences$/),
  {
    name: 'an earlier page of the wiki',
    open: async at => {
      await open(at);
      await at.page.click('section:has(.Knowledge-quiet) li .Button');
    },
    act: ({ page }) => page.click(button('Restore')),
    shown: listed('Versions'),
    by: /\/restore$/,
  },
];

async function ownAgent(at: Place) {
  await open(at);
  await at.page.click('.Rows > li:has(.AgentFace) .Button');
}
const agentPage = ({ page }: Place) => page.click('.Sidebar-places .SideRow:last-child');

export const agents: readonly Change[] = [
  {
    name: 'an answer to what an agent wrote',
    open: ownAgent,
    async act({ page }) {
      await page.click(button('Answer'));
      await page.click(item('Tomorrow'));
    },
    async shown({ page }) {
      await page.waitForText('The club meets tomorrow.');
      return page.evaluate(() => [...document.querySelectorAll('button')].some(one => one.textContent === 'Answer'));
    },
    by: /\/reply$/,
  },
  aSwitch(ownAgent, 'Keep tasks in view for you', /\/personal-agent$/),
  {
    name: 'another name for an agent',
    open: ownAgent,
    async act({ page }) {
      await page.click(button('Rename'));
      await page.click(field('Name'));
      await page.press('Control+a');
      await page.type('Brella');
      await page.click(button('Save'));
    },
    shown: ({ page }) =>
      page.waitFor(() => {
        const rename = [...document.querySelectorAll('button')].find(one => one.textContent === 'Rename');
        return rename?.closest('.Card-row')?.textContent;
      }),
    by: /\/personal-agent$/,
  },
  {
    name: 'a new agent',
    open,
    async act({ page }) {
      await page.click(button('New agent'));
      await page.type('Gardener', field('Name'));
      await page.click(button('Save'));
    },
    shown: listed('Agents'),
    by: /\/personal-agents$/,
  },
  {
    name: 'a repository that an agent follows',
    open: agentPage,
    async act({ page }) {
      await page.click(button('Follow a repository'));
      await page.type('club/greenhouse', field('Repository (owner/name)'));
      await page.click(button('Save'));
    },
    shown: listed('Repositories it follows'),
    by: /\/sources$/,
  },
  aChoice(agentPage, 'What it does', /\/sources$/),
  {
    name: 'a template of an agent',
    open: agentPage,
    async act({ page }) {
      await page.click(button('New template'));
      await page.type('Seeds', field('Name'));
      await page.type('What can I sow now?', field('What to ask'));
      await page.click(button('Save'));
    },
    shown: listed('Templates'),
    by: /\/intent-templates$/,
  },
  aChoice(agentPage, 'Colour', /personal-agents\/[^/]+$/),
  aChoice(agentPage, 'Character', /\/appearance$/),
  {
    name: 'a deleted agent',
    open: agentPage,
    async act({ page, electron }) {
      await electron.answerMessageBox('Delete agent');
      await page.click(button('Change agent'));
      await page.click(item('Delete agent'));
    },
    shown: ({ page }) => page.waitFor(() => document.querySelector('.Sidebar-places')?.textContent),
    by: /\/personal-agents\/[^/]+$/,
  },
];
