import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { ComputerService } from './computerService.ts';
import { DesktopControlError, notGranted } from './desktopControlError.ts';

/** These press and type nothing. */
export const ONLY_LOOKS: ReadonlySet<string> = new Set(['windows-list', 'ax-find']);

/** What the steps of the assistant use of the service. */
export type GatedComputer = Pick<
  ComputerService,
  | 'click'
  | 'typeText'
  | 'pressKey'
  | 'scroll'
  | 'axPress'
  | 'axSetValue'
  | 'desktopHelper'
  | 'getAvailability'
  | 'getPermissions'
  | 'supports'
  | 'ensureAsciiInput'
  | 'selectInputSource'
  | 'frontmostApp'
  | 'captureWindow'
  | 'axTree'
  | 'axFocused'
>;

export interface InputAuthority {
  /** A person is being asked for a confirmation: nobody else may answer it. */
  isPersonAsked(): boolean;
  /** The person withdrew the use of this computer. */
  isWithdrawn(): boolean;
}

/** Throws when nothing may be pressed or typed right now. */
export function requireInputAllowed({ isPersonAsked, isWithdrawn }: InputAuthority): void {
  if (isPersonAsked()) {
    throw new DesktopControlError(
      'desktop_confirmation_open',
      'A confirmation is open on this computer, and only the person may answer it.',
    );
  }
  if (isWithdrawn()) throw notGranted();
}

/** The service as the assistant gets it. */
export function gateComputerInput(
  computer: ComputerService,
  authority: InputAuthority,
  /** Hears of each input that is under way. */
  onInput: (input: Promise<unknown>) => void = () => {},
): GatedComputer {
  const asked = <Args extends unknown[], Answer>(act: (...args: Args) => Promise<Answer>) => {
    return async (...args: Args): Promise<Answer> => {
      requireInputAllowed(authority);
      const input = act(...args);
      onInput(input);
      return input;
    };
  };
  const operate = asked((method: string, params?: JsonRecord) => computer.desktopHelper(method, params));
  return {
    getAvailability: () => computer.getAvailability(),
    getPermissions: () => computer.getPermissions(),
    supports: computer.supports,
    frontmostApp: () => computer.frontmostApp(),
    captureWindow: target => computer.captureWindow(target),
    axTree: options => computer.axTree(options),
    axFocused: at => computer.axFocused(at),
    ensureAsciiInput: () => computer.ensureAsciiInput(),
    selectInputSource: id => computer.selectInputSource(id),
    click: asked(args => computer.click(args)),
    typeText: asked(args => computer.typeText(args)),
    pressKey: asked(args => computer.pressKey(args)),
    scroll: asked(args => computer.scroll(args)),
    axPress: asked(ref => computer.axPress(ref)),
    axSetValue: asked((ref, text) => computer.axSetValue(ref, text)),
    desktopHelper: (method, params) =>
      ONLY_LOOKS.has(method) ? computer.desktopHelper(method, params) : operate(method, params),
  };
}
