import { onOneLine } from '../../shared/shownText.ts';

export interface FoundInChat {
  conversationId: string;
  messageId: string;
  /** Of the chat. */
  title: string;
  snippet: string;
}

/** A chat is mostly called by its first message. */
const isTitle = ({ title, snippet }: FoundInChat) => onOneLine(snippet) === onOneLine(title);

/** Each chat is named once, above all that was found in it. */
export const foundByChat = (found: readonly FoundInChat[]) =>
  [...Map.groupBy(found, ({ conversationId }) => conversationId).values()].flatMap(ofChat =>
    [...ofChat.filter(isTitle), ...ofChat.filter(one => !isTitle(one))].map((one, at) => ({
      ...one,
      about: at === 0 && isTitle(one) ? '' : one.snippet,
      isFurther: at > 0,
    })),
  );
