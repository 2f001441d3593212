/** People and conversations for tests and pictures. */
import { readVeskBrellProductContextFacts } from '../../core-adapter/core-access/productContextFacts.ts';
import type { SignedIn } from '../../window-contract/requests/account.ts';
import type { ConversationSession } from '../../window-contract/requests/chat.ts';
import { DEFAULT_SETTINGS } from '../../window-contract/requests/settings.ts';
import type { AppState } from '../../window-contract/requests/window.ts';

export const madeUpSettings = DEFAULT_SETTINGS;

export const madeUpState = (signedIn: boolean, settings = madeUpSettings): AppState => {
  const summary = { label: '', detail: '' };
  return {
    identity: { deviceId: 'device-1', publicKeyPem: '', privateKeyPem: '' },
    pairing: { isPaired: false },
    connectionState: 'disconnected',
    settings,
    operatingProfile: { operating: '', account: '', memory: '', node: '', continuity: '', ...summary },
    accountSummary: { mode: signedIn ? 'authenticated' : 'guest', ...summary },
    memorySummary: { mode: '', ...summary },
    nodeSummary: { mode: '', ...summary },
    nextActionSummary: { action: '', ...summary },
  };
};

export const madeUpSignIn = (name = 'Lena Hofer', id = name.toLowerCase().replaceAll(' ', '-')): SignedIn => {
  const username = id.split('-', 1)[0]!;
  return {
    user: { id, name, username, email: `${username}@example.com`, tier: 'pro', plan: 'pro' },
    productContext: {
      contextId: `context_${id}`,
      product: 'veskbrell',
      productForm: 'veskbrell_desktop_shell',
      sessionGeneration: 1,
    },
    productContextFacts: readVeskBrellProductContextFacts({
      capabilities: { kernelReadRoutes: { toolCalls: true, provenance: true } },
    }),
  };
};

export const madeUpConversation = (id: string, more: Partial<ConversationSession> = {}): ConversationSession => ({
  id,
  label: `Conversation ${id}`,
  titleSource: 'auto',
  projectId: null,
  createdAt: 0,
  updatedAt: 0,
  messageCount: 2,
  messageCountKnown: true,
  ...more,
});
