import { Button } from '../design/Button.tsx';
import { useAction } from '../page/answers.ts';
import { leaveSidebar } from '../page/sidebarPlace.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import { FoundRows } from './FoundRows.tsx';

async function look(query: string) {
  const [pages, pictures] = await Promise.all([ask(api.search.web(query)), ask(api.search.images(query))]);
  if (isRefusal(pages) && isRefusal(pictures)) return pages;
  // No picture at all is a refusal as well.
  return {
    pages: isRefusal(pages) ? null : (pages.results ?? []),
    pictures: isRefusal(pictures) ? [] : (pictures.results ?? []),
  };
}

const openBeside = (url: string) => async () => {
  const { openBrowser } = await import('../browser/browserStore.ts');
  await openBrowser(url);
  leaveSidebar();
};

const hostOf = (url: string) => URL.parse(url)?.host ?? '';

/** The words go to public search services, so only when the person says so. */
export function WebFound({ query }: { query: string }) {
  const t = useWords(frameWords);
  const { answer, refusal, isBusy, run } = useAction(() => look(query));
  if (!answer) {
    return (
      <div className="Sidebar-words">
        <Button size="small" kind="quiet" busy={isBusy} onClick={() => void run()}>
          {t.searchWeb}
        </Button>
        {refusal && <p role="alert">{t.webNotSearched}</p>}
      </div>
    );
  }
  const { pages, pictures } = answer;
  if (pages?.length === 0 && pictures.length === 0) return <p className="Sidebar-words">{t.noneOnWeb}</p>;
  return (
    <>
      {!pages && (
        <p className="Sidebar-words" role="alert">
          {t.pagesNotSearched}
        </p>
      )}
      <FoundRows
        title={t.onWeb}
        words={query}
        rows={(pages ?? []).map(({ title, snippet, url }, at) => ({
          key: `${at} ${url}`,
          title,
          about: snippet || hostOf(url ?? ''),
          ...(url && { open: openBeside(url) }),
        }))}
      />
      <FoundRows
        title={t.picturesOnWeb}
        words={query}
        rows={pictures.map(({ title, imageUrl, sourceUrl, width, height }) => ({
          key: imageUrl,
          title,
          about: hostOf(sourceUrl ?? imageUrl) + (width && height ? ` · ${width} × ${height}` : ''),
          open: openBeside(imageUrl),
        }))}
      />
    </>
  );
}
