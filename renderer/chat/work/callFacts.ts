/** What a call of the agent kernel found on a device, or what it lacks to work there. */
import type { AssistantRunKernelToolCall } from '../../../core-adapter/run-step-facts/kernel/kernelToolCalls.ts';
import { type LineDetail, type Speech, siteOf, textDetail } from '../state/lines.ts';

const told = (...words: (string | null | undefined | false)[]) => textDetail(words.filter(Boolean).join(' · '));

function connections({ vpn, ssh }: AssistantRunKernelToolCall, { t }: Speech): LineDetail[] {
  const names = vpn?.choices.map(({ profile }) => profile) ?? [];
  const address = ssh?.host && `${ssh.user ? `${ssh.user}@` : ''}${ssh.host}${ssh.port ? `:${ssh.port}` : ''}`;
  return [
    ...told(vpn?.profile ?? address, vpn?.message ?? ssh?.message),
    ...(names.length > 0 ? textDetail(t.vpnProfiles(names.join(', '))) : []),
  ];
}

/** Programs that the device doesn't have, with the way to get each. */
function programs({ dependency, refusal }: AssistantRunKernelToolCall, { t }: Speech): LineDetail[] {
  const lacks = dependency?.missing.map(({ name, installHint }) => [name, installHint] as const) ?? [];
  if (refusal?.code === 'needs_dependency') {
    const { name, minVersion } = refusal.dependency;
    lacks.push([[name, minVersion].filter(Boolean).join(' '), refusal.install.guide ?? null]);
  }
  return lacks.flatMap(([name, way]) => [
    ...textDetail(t.missingProgram(name)),
    ...(way ? [{ type: 'code', text: way } as const] : []),
  ]);
}

/** The pages of the settings that a refusal may name, and what is decided on each. */
const SETTINGS_PAGES = new Set(['account', 'browser', 'connectors', 'folders', 'general', 'models', 'permissions']);

/** Where the person can allow what a setting of theirs forbids. */
function whereAllowed({ refusal }: AssistantRunKernelToolCall, { t }: Speech): LineDetail[] {
  if (refusal?.code !== 'disabled_by_policy' || refusal.settingsTarget === null) return [];
  const [page = ''] = refusal.settingsTarget.split(/[._-]/); // assumed
  return [{ type: 'settings', tab: SETTINGS_PAGES.has(page) ? page : 'permissions', text: t.toSettings }];
}

/** What the call worked on in the end, unless its title says so. */
function place({ actualTarget: target, displayTitle }: AssistantRunKernelToolCall, { language }: Speech): LineDetail[] {
  if (target?.kind === 'browser' && target.url) return [{ type: 'link', href: target.url, text: siteOf(target.url) }];
  return target?.kind === 'file' && !displayTitle?.[language].includes(target.path) ? textDetail(target.path) : [];
}

export function callFacts(call: AssistantRunKernelToolCall, speech: Speech): LineDetail[] {
  const { remoteControlOffer } = call;
  return [
    ...place(call, speech),
    ...connections(call, speech),
    ...programs(call, speech),
    ...whereAllowed(call, speech),
    ...(remoteControlOffer ? [{ type: 'remoteControl' as const, offer: remoteControlOffer }] : []),
  ];
}
