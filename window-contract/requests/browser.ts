/** The in-app browser. The main process checks every argument again, since pages can send anything. */
import { either, ifReads, or, orNull, type Read, record } from '../../shared/reading/read.ts';
import { bool, cut, int, oneOf, text } from '../../shared/reading/values.ts';
import {
  type InAppBrowserControlResult,
  type InAppBrowserEvent,
  type InAppBrowserHandoffResult,
  type InAppBrowserOpenResult,
  type InAppBrowserSettings,
  type InAppBrowserSnapshot,
  readBrowserSettings,
  readControlRequest,
  readGroupOperation,
} from '../browser/inAppBrowserContracts.ts';
import { boundsOrNull, flag } from './arguments.ts';
import {
  type Bounds,
  boundsOf,
  choiceOf,
  event,
  NOTHING,
  type PlainGroup,
  shaped,
  textIfGiven,
  textOf,
} from './group.ts';
import { guardedRequest, plainRequest, refusedWith, rejectingRequest, request } from './request.ts';

const id = text(300, 0);

const openedTab = record({ url: ifReads(text()), background: ifReads(bool) });
const notedConversation = record({ conversationId: text(), title: ifReads(text()), deleted: ifReads(bool) });
export type NotedConversation = Read<typeof notedConversation>;
const handoffTarget = either(record({ groupId: id }), record({ tabId: id }));
export type HandoffTarget = Read<typeof handoffTarget>;

const COMMANDS = ['back', 'forward', 'reload', 'stop'] as const;
export type BrowserCommand = (typeof COMMANDS)[number];
const NOTICE_ACTIONS = ['allow', 'download', 'dismiss'] as const;
export type NoticeAction = (typeof NOTICE_ACTIONS)[number];

export const browserRequests = {
  'inAppBrowser:snapshot': guardedRequest(request<[], InAppBrowserSnapshot>()()),
  'inAppBrowser:openTab': guardedRequest(
    request<[input?: Read<typeof openedTab>], InAppBrowserOpenResult>()(or(openedTab, {})),
  ),
  'inAppBrowser:closeTab': rejectingRequest(guardedRequest(request<[tabId: string], boolean>()(id))),
  'inAppBrowser:activateTab': rejectingRequest(guardedRequest(request<[tabId: string], boolean>()(id))),
  'inAppBrowser:moveTab': rejectingRequest(
    guardedRequest(request<[tabId: string, toIndex: number], boolean>()(id, orNull(int()))),
  ),
  'inAppBrowser:reopenClosedTab': guardedRequest(request<[], InAppBrowserOpenResult>()()),
  'inAppBrowser:navigate': guardedRequest(
    request<[tabId: string, typed: string], InAppBrowserOpenResult>()(id, or(text(undefined, 0), '')),
  ),
  'inAppBrowser:command': rejectingRequest(
    guardedRequest(refusedWith(false, plainRequest<boolean>()(id, oneOf(COMMANDS)))),
  ),
  /** Where the page is to lie in the window; null takes it out. */
  'inAppBrowser:setBounds': rejectingRequest(guardedRequest(request<[bounds: Bounds | null], boolean>()(boundsOrNull))),
  /** Something of the application lies over the page. */
  'inAppBrowser:setObscured': rejectingRequest(guardedRequest(request<[obscured: boolean], boolean>()(flag))),
  /** The keyboard's focus is within the pane of the browser. */
  'inAppBrowser:setKeyboardScope': rejectingRequest(guardedRequest(request<[focused: boolean], boolean>()(flag))),
  'inAppBrowser:resolveNotice': rejectingRequest(
    guardedRequest(
      request<[tabId: string, noticeId: string, action: NoticeAction], boolean>()(
        id,
        id,
        or(oneOf(NOTICE_ACTIONS), 'dismiss' as const),
      ),
    ),
  ),
  'inAppBrowser:group': rejectingRequest(
    guardedRequest(refusedWith(false, plainRequest<boolean>()(id, readGroupOperation))),
  ),
  'inAppBrowser:removeFromGroup': rejectingRequest(guardedRequest(request<[tabId: string], boolean>()(id))),
  /** Groups are called as their chats are. */
  'inAppBrowser:noteConversation': rejectingRequest(
    guardedRequest(refusedWith(false, plainRequest<boolean>()(notedConversation))),
  ),
  'inAppBrowser:handoff': guardedRequest(
    refusedWith({ ok: false, code: 'browser_tab_not_found' }, plainRequest<InAppBrowserHandoffResult>()(handoffTarget)),
  ),
  'inAppBrowser:getSettings': guardedRequest(request<[], InAppBrowserSettings>()()),
  'inAppBrowser:setSettings': guardedRequest(plainRequest<InAppBrowserSettings>()(readBrowserSettings)),
  'inAppBrowser:clearData': rejectingRequest(guardedRequest(request<[], boolean>()())),
  'inAppBrowser:control': guardedRequest(
    refusedWith(
      { ok: false, code: 'browser_control_invalid' },
      plainRequest<InAppBrowserControlResult>()(readControlRequest),
    ),
  ),
};

export const browserEvents = { 'inAppBrowser:event': event<InAppBrowserEvent>() };

const [ID, GROUP_ID, CONVERSATION_ID, TITLE, ADDRESS] = [120, 300, 200, 300, 4_096] as const;

type Plain = PlainGroup<'inAppBrowser', typeof browserRequests, typeof browserEvents>;

/** Sends bounded, plain data whatever the page passes. */
export const browserGroup = (plain: Plain): Plain => ({
  ...plain,
  openTab: (input = {}) =>
    plain.openTab(shaped({ url: textIfGiven(input.url, ADDRESS), background: input.background === true })),
  closeTab: tabId => plain.closeTab(textOf(tabId, ID)),
  activateTab: tabId => plain.activateTab(textOf(tabId, ID)),
  moveTab: (tabId, toIndex) => plain.moveTab(textOf(tabId, ID), Math.trunc(toIndex)),
  navigate: (tabId, typed) => plain.navigate(textOf(tabId, ID), textOf(typed, ADDRESS)),
  command: (tabId, command) => plain.command(textOf(tabId, ID), choiceOf(command, COMMANDS, 'reload')),
  setBounds: bounds => plain.setBounds(boundsOf(bounds)),
  setObscured: obscured => plain.setObscured(obscured === true),
  setKeyboardScope: focused => plain.setKeyboardScope(focused === true),
  resolveNotice: (tabId, noticeId, action) =>
    plain.resolveNotice(textOf(tabId, ID), textOf(noticeId, ID), choiceOf(action, NOTICE_ACTIONS, 'dismiss')),
  group: (groupId, operation) => plain.group(textOf(groupId, GROUP_ID), operation),
  removeFromGroup: tabId => plain.removeFromGroup(textOf(tabId, ID)),
  noteConversation: ({ conversationId, title, deleted } = NOTHING) =>
    plain.noteConversation(
      shaped({
        conversationId: textOf(conversationId, CONVERSATION_ID),
        title: textIfGiven(title, TITLE),
        deleted: deleted === true,
      }),
    ),
  handoff: (of = NOTHING) =>
    plain.handoff('groupId' in of ? { groupId: textOf(of.groupId, GROUP_ID) } : { tabId: textOf(of.tabId, ID) }),
  setSettings: patch => plain.setSettings(readBrowserSettings(patch)),
  control: ({ action, tabId, conversationId } = NOTHING) =>
    plain.control(
      shaped({
        action: cut(String(action), 20) as typeof action,
        tabId: textIfGiven(tabId, ID),
        conversationId: textIfGiven(conversationId, CONVERSATION_ID),
      }),
    ),
});
