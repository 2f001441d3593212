import { createHash } from 'node:crypto';
import {
  UI_COMPONENT_STEP_ID,
  UI_COMPONENT_VERSION,
  UI_SANDBOX_COMPONENT,
  UI_SANDBOX_CSP_PROFILE,
  UI_SANDBOX_PROTOCOL,
} from '../../../core-contracts/ui-components/values.ts';
import { liveFrame, step, type Turn } from '../runs/script.ts';
import type { PlayComponent } from './componentScript.ts';
import { widgetPage, widgetTitle } from './widgetSample.ts';

/** Its code is an artifact of its own, which no card shows. */
export const widgetOf = (page: (turn: Turn, componentId: string) => string): PlayComponent =>
  function* (turn, { ordinal, afterParagraph, textOffset }) {
    const componentId = turn.id('ui', `widget ${ordinal}`);
    const title = widgetTitle(turn);
    const content = page(turn, componentId);
    const version = {
      artifactId: turn.id('artifact', componentId),
      artifactVersionId: turn.id('version', componentId),
    };
    const files = [{ filePath: 'index.html', mimeType: 'text/html; charset=utf-8', content }];
    const place = { componentId, ordinal, source: 'chat_answer' };
    const attempt = { componentId, attemptGeneration: 1 };
    yield liveFrame('uiComponentOpen', {
      ...place,
      attemptGeneration: 1,
      messageId: turn.messageId,
      textOffset,
      component: { tier: 'sandbox', component: UI_SANDBOX_COMPONENT, title },
      placement: { afterParagraph },
    });
    for (let at = 0, seq = 1; at < content.length; at += 400, seq++) {
      yield liveFrame('uiWidgetChunk', { ...attempt, seq, chunk: content.slice(at, at + 400) });
    }
    yield { keeps: { ...version, title, artifactKind: 'web_page', files } };
    const sandbox = {
      ...version,
      contentHash: createHash('sha256').update(content).digest('hex'),
      byteLength: Buffer.byteLength(content),
      csp: UI_SANDBOX_CSP_PROFILE,
      protocol: UI_SANDBOX_PROTOCOL,
      allowedLibs: [],
      contentHeight: 170,
    };
    const envelope = {
      version: UI_COMPONENT_VERSION,
      tier: 'sandbox',
      component: UI_SANDBOX_COMPONENT,
      componentId,
      title,
      sandbox,
      fallbackText: title,
      placement: { afterParagraph },
    };
    yield step(UI_COMPONENT_STEP_ID, 'component', 'completed', { ...place, attemptGeneration: 1, component: envelope });
  };

export const widget = widgetOf(widgetPage);
