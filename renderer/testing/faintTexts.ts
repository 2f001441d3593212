/** Runs in a page. Says which of the words in sight stand out from their ground by less than 4.5 : 1, and by how much. */
export function faintTexts(): string[] {
  type Colour = [red: number, green: number, blue: number, alpha: number];
  const read = (css: string): Colour => {
    const [red = 0, green = 0, blue = 0, alpha = 1] = (css.match(/[\d.e-]+(?![\w(])/g) ?? []).map(Number);
    const unit = css.startsWith('color(') ? 255 : 1;
    return [red * unit, green * unit, blue * unit, alpha];
  };
  const over = ([r, g, b, a]: Colour, [red, green, blue]: Colour): Colour => [
    r * a + red * (1 - a),
    g * a + green * (1 - a),
    b * a + blue * (1 - a),
    1,
  ];
  const light = (colour: Colour) => {
    const [red, green, blue] = colour.map(part => {
      const share = part / 255;
      return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    }) as Colour;
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  const groundOf = (element: Element): Colour => {
    const own = read(getComputedStyle(element).backgroundColor);
    return own[3] === 1 || !element.parentElement ? own : over(own, groundOf(element.parentElement));
  };
  // Nobody has to read what can't be used now.
  const OFF = ':disabled, [aria-disabled="true"], [data-disabled], [aria-busy="true"], svg, iframe';
  const found = new Set<string>();
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const words = texts.currentNode.textContent?.trim();
    const element = texts.currentNode.parentElement!;
    const isSeen = element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    if (!words || !isSeen || element.closest(`${OFF}, .Unseen`)) continue;
    let strength = 1;
    for (let one: Element | null = element; one; one = one.parentElement) strength *= +getComputedStyle(one).opacity;
    const ground = groundOf(element);
    const [red, green, blue, alpha] = read(getComputedStyle(element).color);
    const [dark, bright] = [light(over([red, green, blue, alpha * strength], ground)), light(ground)].sort(
      (a, b) => a - b,
    ) as [number, number];
    const ratio = (bright + 0.05) / (dark + 0.05);
    const place = element.closest('[class]')?.getAttribute('class');
    if (ratio < 4.5) found.add(`${ratio.toFixed(2)} : 1 in ${place}: ${words.slice(0, 40)}`);
  }
  return [...found];
}
