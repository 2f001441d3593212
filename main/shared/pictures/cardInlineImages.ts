import { CARD_INLINE_IMAGES_ENV, type CardInlineImagePolicy } from '../../../window-contract/viewers/isolatedImage.ts';

export function cardInlineImagePolicy(facts: {
  mainWindowSandboxed: unknown;
  configured: unknown;
}): CardInlineImagePolicy {
  const mainWindowSandboxed = typeof facts.mainWindowSandboxed === 'boolean' ? facts.mainWindowSandboxed : null;
  const configured = facts.configured === true;
  return { inlineImages: mainWindowSandboxed === true && configured, mainWindowSandboxed, configured };
}

/** Whether cards may decode pictures in the window itself. Read anew each time: a page that was restarted is another process. */
export function readCardInlineImagePolicy(of: {
  mainWindowSandboxed(): boolean | null;
  env: Readonly<Record<string, string | undefined>>;
}): CardInlineImagePolicy {
  const configured = of.env[CARD_INLINE_IMAGES_ENV] === '1';
  try {
    return cardInlineImagePolicy({ mainWindowSandboxed: of.mainWindowSandboxed(), configured });
  } catch {
    return cardInlineImagePolicy({ mainWindowSandboxed: null, configured });
  }
}
