import { test } from 'node:test';
import { type Change, changeAllInSilence, type Place } from '../testing/lostChange.ts';
import { aChoice, aSwitch, button, field, item, listed, place } from '../testing/shown.ts';

const open = place('Knowledge');

async function ownAgent(at: Place) {
  await open(at);
  await at.page.click('.Rows > li:has(.AgentFace) .Button');
}
const agentPage = ({ page }: Place) => page.click('.Sidebar-places .SideRow:last-child');

const agents: readonly Change[] = [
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

test('a changed agent is told as done, also when its answer is lost', t => changeAllInSilence(t, agents));
