import { own } from '../../shared/reading/read.ts';
import { object, text } from '../../shared/reading/values.ts';
import { FileIcon } from '../design/icons.tsx';
import './MessageFiles.css';

const nameOf = (attachment: unknown) => {
  const facts = object(attachment) ?? {};
  return text()(own(facts, 'name')) ?? text()(own(facts, 'fileName'));
};

/** The files that a message brought, by their names. */
export function MessageFiles({ attachments = [] }: { attachments?: readonly unknown[] | undefined }) {
  const names = new Set(attachments.flatMap(one => nameOf(one) ?? []));
  if (names.size === 0) return null;
  return (
    <ul className="MessageFiles">
      {[...names].map(name => (
        <li key={name}>
          <FileIcon size={14} />
          <span>{name}</span>
        </li>
      ))}
    </ul>
  );
}
