/** Features of the Runner that are off until this computer switches them on. A word in the environment always decides. */

export interface ConversionSettings {
  fileConvert: boolean | null;
  engineManager: boolean | null;
}

/** Variables of the application's own launch. */
const SWITCHES = {
  appScript: 'VESKBRELL_DESKTOP_APP_SCRIPT',
  mediaTools: 'VESKBRELL_RUNNER_MEDIA_TOOLS',
  ffmpegSkill: 'VESKBRELL_RUNNER_SKILL_FFMPEG',
  fileConvert: 'VESKBRELL_RUNNER_FILE_CONVERT',
  engineManager: 'VESKBRELL_RUNNER_ENGINE_MANAGER',
  sshShellCompat: 'VESKBRELL_RUNNER_SSH_SHELL_COMPAT',
  sshSftpClose: 'VESKBRELL_RUNNER_SSH_SFTP_CLOSE',
  contractHandshake: 'VESKBRELL_RUNNER_CONTRACT_HANDSHAKE',
  knowledgeConvert: 'VESKBRELL_RUNNER_KNOWLEDGE_CONVERT',
} as const;
export type RunnerSwitch = keyof typeof SWITCHES;

const WORDS: Readonly<Record<string, boolean>> = { 1: true, on: true, true: true, 0: false, off: false, false: false };

/** What the environment says, or null when it says nothing that counts. */
function switchWord(name: RunnerSwitch, env: NodeJS.ProcessEnv): boolean | null {
  const word = (env[SWITCHES[name]] ?? '').trim().toLowerCase();
  return Object.hasOwn(WORDS, word) ? WORDS[word]! : null;
}

export const isSwitchedOn = (name: RunnerSwitch, env: NodeJS.ProcessEnv, fallback: boolean): boolean =>
  switchWord(name, env) ?? fallback;

export interface RunnerBuild {
  isPackaged: boolean;
  /** Whether it carries what converts files. */
  hasConversionSet: boolean;
}

/** The variables for a Runner that is started now. What is off is left out. */
export function runnerSwitchVariables(
  env: NodeJS.ProcessEnv,
  { isPackaged, hasConversionSet }: RunnerBuild,
  settings: ConversionSettings,
): Record<string, string> {
  const converts = isPackaged && hasConversionSet;
  const variables: [variable: string, name: RunnerSwitch, fallback: boolean][] = [
    ['VESK_RUNNER_FILE_CONVERT', 'fileConvert', settings.fileConvert ?? converts],
    ['VESK_RUNNER_ENGINE_MANAGER', 'engineManager', settings.engineManager ?? converts],
    ['VESK_RUNNER_SSH_SHELL_COMPAT', 'sshShellCompat', isPackaged],
    ['VESK_RUNNER_SSH_SFTP_CLOSE', 'sshSftpClose', isPackaged],
    ['VESK_RUNNER_CONTRACT_HANDSHAKE', 'contractHandshake', isPackaged],
    ['VESK_RUNNER_KNOWLEDGE_CONVERT', 'knowledgeConvert', isPackaged],
  ];
  const on = variables.filter(([, name, fallback]) => isSwitchedOn(name, env, fallback));
  return Object.fromEntries(on.map(([variable]) => [variable, '1']));
}
