import { lazy, Suspense } from 'react';
import { VIDEO_ATTACHMENT_KIND } from '../../core-contracts/attachments/video.ts';
import { ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS } from '../../core-contracts/conversation-facts/messages.ts';
import { ifReads, or, type Read, record } from '../../shared/reading/read.ts';
import { int, number, object, text } from '../../shared/reading/values.ts';
import { onOneLine } from '../../shared/shownText.ts';
import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon, DownloadIcon, FileIcon, FolderIcon, ImageIcon, PlayIcon } from '../design/icons.tsx';
import { openView } from '../page/openView.ts';
import { useAnswer, useLookAgain } from '../page/useAnswer.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { attachmentWords, downloadTrouble, sizeText } from './attachmentWords.ts';
import { chatNow } from './FetchButton.tsx';
import { KeepFile } from './KeepFile.tsx';
import './MessageFiles.css';
import { SmallPicture } from './SmallPicture.tsx';
import { canBePlayed } from './state/attachedMedia.ts';
import { type Download, download, downloads, reveal, stopDownload } from './state/downloads.ts';
import { chosenFiles } from './state/stores.ts';

const readFile = record({
  id: or(text(), ''),
  name: ifReads(text()),
  fileName: ifReads(text()),
  type: or(text(), 'file'),
  mimeType: or(text(), ''),
  size: or(number(0), 0),
  attachmentId: ifReads(text()),
  availability: ifReads(text()),
  assistantAttachmentKind: ifReads(text()),
  assistantAttachmentDetail: ifReads(object),
  /** Of a part of the message's own text, which is shown there. */
  markdownPartIndex: ifReads(int(1)),
});
type MessageFile = Read<typeof readFile>;

const CloudParseMark = lazy(() => import('./CloudParse.tsx'));
/** Core asks about these before it reads them in the cloud. */
const CAN_BE_PARSED = /\.(?:pdf|docx|xlsx|pptx)$/i;

/** What Core says of an uploaded file that it tells nothing more of. */
const UNNAMED = 'Uploaded file';
const isPicture = ({ mimeType }: MessageFile) => /^image\/(?:png|jpeg|webp|gif)$/.test(mimeType);

/** The files that a message brought: to look at, and to fetch again. */
export function MessageFiles({ attachments = [] }: { attachments?: readonly unknown[] | undefined }) {
  const t = useWords(attachmentWords);
  const seen = new Set<string>();
  const files = attachments.flatMap(one => {
    const file = readFile(one);
    const said = file?.name ?? file?.fileName;
    if (!file || !said || file.markdownPartIndex !== undefined) return [];
    const key = file.attachmentId ?? (file.id || said);
    if (seen.has(key)) return [];
    seen.add(key);
    return [{ ...file, key, name: said === UNNAMED ? t.uploadedFile : said }];
  });
  if (files.length === 0) return null;
  return (
    <ul className="MessageFiles" aria-label={t.chosen}>
      {files.map(({ key, ...file }) => (
        <li key={key}>
          <FileOfMessage file={file} />
        </li>
      ))}
    </ul>
  );
}

const CopiedText = lazy(() => import('./CopiedText.tsx'));

type Named = MessageFile & { name: string };

function FileOfMessage({ file }: { file: Named }) {
  const { attachmentId, availability, assistantAttachmentKind: kind } = file;
  if (!attachmentId || availability === 'unavailable') return <Row file={file} />;
  if (isPicture(file)) {
    const { name, assistantAttachmentDetail: detail } = file;
    const picture = { attachmentId, conversationId: chatNow(), name, ...(detail && { detail }) };
    return <SmallPicture picture={picture} otherwise={<Row file={file} />} />;
  }
  if (kind === ASSISTANT_DESKTOP_ATTACHMENT_FACT_KINDS[1]) {
    return (
      <Suspense>
        <CopiedText detail={file.assistantAttachmentDetail} otherwise={<Row file={file} />} />
      </Suspense>
    );
  }
  return kind === VIDEO_ATTACHMENT_KIND ? <Video file={file} attachmentId={attachmentId} /> : <Row file={file} />;
}

const LOOK_AGAIN_MS = 5_000;

/** With its picture and length, as soon as somebody has looked into it. */
function Video({ file, attachmentId }: { file: Named; attachmentId: string }) {
  const asked = useAnswer(async () => (await import('./state/videos.ts')).lookAtVideo(attachmentId), attachmentId);
  const { about = [], poster, isLookedAt = false } = asked.answer ?? {};
  useLookAgain(asked, isLookedAt, LOOK_AGAIN_MS);
  return <Row file={file} about={about} poster={poster} />;
}

interface RowProps {
  file: Named;
  about?: readonly string[];
  poster?: string | null | undefined;
}

function Row({ file, about = [], poster }: RowProps) {
  const t = useWords(attachmentWords);
  const { id, name, type, attachmentId, availability, size, mimeType } = file;
  const Icon = type === 'folder' || type === 'workspace' ? FolderIcon : isPicture(file) ? ImageIcon : FileIcon;
  const words = (
    <>
      {poster ? <img src={poster} alt="" /> : <Icon size={14} />}
      <span title={name}>{onOneLine(name)}</span>
    </>
  );
  if (!attachmentId || availability === 'unavailable') {
    return (
      <div className="MessageFiles-file" title={availability === 'unavailable' ? t.gone : undefined}>
        {words}
        {availability === 'unavailable' ? <small>{t.gone}</small> : <Leaving id={id} />}
      </div>
    );
  }
  return (
    <div className="MessageFiles-file">
      {words}
      {size > 0 && <small>{[...about, sizeText(size)].join(' · ')}</small>}
      {CAN_BE_PARSED.test(name) && (
        <Suspense>
          <CloudParseMark attachmentId={attachmentId} />
        </Suspense>
      )}
      {canBePlayed(file) && (
        <IconButton
          size="small"
          icon={PlayIcon}
          label={t.play(name)}
          onClick={() => openView('attachmentMedia', { attachmentId, conversationId: chatNow(), name, mimeType })}
        />
      )}
      <KeepFile file={{ name, attachmentId }} />
      <Fetch file={{ name, attachmentId }} />
    </div>
  );
}

/** How far a file is that goes up with its message. */
function Leaving({ id }: { id: string }) {
  const t = useWords(attachmentWords);
  const file = useStore(chosenFiles, () => chosenFiles.goingUp(id));
  return file && <small>{t.sentOf(sizeText(file.sentBytes ?? 0), sizeText(file.size))}</small>;
}

/** Fetches a file, and leads to it once it is there. */
function Fetch({ file }: { file: { name: string; attachmentId: string } }) {
  const t = useWords(attachmentWords);
  const say = useText();
  const { attachmentId, name } = file;
  const held = useStore(downloads, all => all.get(attachmentId));
  const begin = () => void download(file, chatNow());
  if (held?.path) {
    return <IconButton size="small" icon={FolderIcon} label={t.show} onClick={() => void reveal(attachmentId)} />;
  }
  if (held && !held.refusal) {
    return (
      <>
        <small role="status">{progressText(held)}</small>
        <IconButton size="small" icon={CloseIcon} label={t.stopDownload} onClick={() => stopDownload(attachmentId)} />
      </>
    );
  }
  return (
    <>
      {held?.refusal && (
        <small className="MessageFiles-refused" role="alert">
          {say(downloadTrouble(held.refusal.code))}
        </small>
      )}
      <IconButton size="small" icon={DownloadIcon} label={t.download(name)} onClick={begin} />
    </>
  );
}
const progressText = ({ receivedBytes, totalBytes }: Download) =>
  totalBytes > 0 ? `${Math.floor((receivedBytes / totalBytes) * 100)} %` : '…';
