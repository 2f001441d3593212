import { Markdown } from '../../../markdown/Markdown.tsx';

/** The words of a component that cannot be drawn. */
export const Fallback = ({ text }: { text: string }) => (
  <div className="Component-fallback">
    <Markdown text={text} />
  </div>
);
