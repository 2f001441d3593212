/** Pictures and a copied text of what was done elsewhere: in the cloud's browser, and on a computer of the user. */
import { createHash } from 'node:crypto';
import { ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS } from '../../../core-contracts/conversation-facts/messages.ts';
import { hillsPng } from './pictureScript.ts';
import { opening, reply, type Script, tool, type WrittenFile } from './script.ts';

export const screenshots: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const bytes = hillsPng(640, 400);
  const picture = (prefix: string, name = ''): WrittenFile => ({
    attachmentId: turn.id(prefix, name),
    name: 'screen.png',
    mime: 'image/png',
    bytes,
  });
  /** The reply brings it. */
  const captured = (name: string, mime: string, content: Buffer, isPicture: boolean): WrittenFile => {
    const attachmentId = turn.id('assistant_attachment', name);
    return {
      attachmentId,
      name,
      mime,
      bytes: content,
      kind: ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS[isPicture ? 0 : 1],
      detail: {
        attachmentId,
        contentHash: createHash('sha256').update(content).digest('hex'),
        fileName: name,
        kind: isPicture ? 'screenshot' : 'clipboard_text',
        mimeType: mime,
        byteLength: content.length,
        readPath: `/v1/chat/attachments/${attachmentId}`,
        source: { kind: 'desktop_control', stepOrdinal: 1, deviceAttachmentId: turn.id('device_attachment', 'after') },
      },
    };
  };
  const page = picture('browser_attachment');
  const [before, after] = [picture('device_attachment', 'before'), picture('device_attachment', 'after')];
  const copied = say('Oak Street 4, second floor', '橡树街 4 号，二楼');
  yield* opening(turn);
  for (const file of [page, before, after]) yield { attaches: file };
  yield* tool(turn, 'tool.web.read_public', {
    title: say('Read a page', '读取网页'),
    result: {
      web: {
        url: 'https://example.com/hills',
        httpStatus: 200,
        bytes: 4_096,
        browserTaskId: turn.id('browser_task'),
        screenshotAttachmentId: page.attachmentId,
      },
    },
  });
  yield* tool(turn, 'tool.device.request_action', {
    title: say('Opened the map', '打开地图'),
    result: {
      device: {
        capability: 'desktop.open_app',
        commandId: null,
        deviceTaskId: null,
        decision: null,
        autoApproved: true,
        beforeScreenshotAttachmentId: before.attachmentId,
        afterScreenshotAttachmentId: after.attachmentId,
      },
    },
  });
  yield { attaches: captured('map.png', 'image/png', bytes, true) };
  yield { attaches: captured('address.txt', 'text/plain', Buffer.from(copied), false) };
  yield* reply(say('This is the way, and the address that I copied.', '这是路线，以及我复制的地址。'));
};
