/** What a press agrees to that says nothing by itself: "Yes" means the question that it answers. */
export function makeAnswering(price: string) {
  const ANSWERS =
    /^\P{L}*(?:(?:yes|ok(?:ay)?)(?!\p{L}).*|sure|continue|confirm|proceed|go (?:on|ahead)|do it|allow|approve|(?:i )?(?:agree|accept)|是的?|好的?|确[定认]|继续|同意)\P{L}*$/iu;
  const QUESTION = /[?？]\W*$/;
  /** How a question begins before it tells what is to be done. */
  const BEGINS =
    /^\W*(?:(?:are|re|do|would|should|shall|you|i|about|sure|that|really|ready|want|wish|like|now|to|this|will)\b\W*)+|^(?:[您你请要想]|确定|确认(?!订单|收货)|是否|真的|现在|立即|使?[把向将用].{1,20}?(?=[发付支转分]))+/i;
  const CHARGES = new RegExp(
    [
      `(?<!\\b(?:if|when) )\\byou(?:['’]ll| will| only| now)* pay ${price}(?![\\d.,]* (?:at (?:the|check-?(?:in|out)|your)|later(?! today)|on (?:arrival|site|the spot|pick-?up|delivery))\\b)|[将会]要?(?:支付|付款|扣[款除])`,
      // A car is charged, too.
      `^(?=.*(?:${price}|\\b(?:you|card|account)\\b)).*(?<!nothing )(?:\\b(?:will|to)|['’]ll) (?:be )?charged?\\b`,
    ].join('|'),
    'iu',
  );

  const linesOf = (text: string) => text.split(/\n|(?<=[.!]\s|[?。！？])/).map(line => line.trim());

  return {
    /** By the text that stands there, line by line from the verb on. Empty for a button that says itself what it does. */
    agreedBy(words: string, text: string, onControls = ''): string {
      // A tick or a link asks for itself.
      const others = new Set(linesOf(onControls));
      const told = linesOf(text).filter(line => !others.has(line));
      // "Upgrade" below "Upgrade to Pro?" says no more than "Yes" does.
      const isAnswer = ANSWERS.test(words) || told.some(line => line.startsWith(`${words} `) && QUESTION.test(line));
      // "Continue" below "Pay monthly or yearly?" goes on with what was chosen. "Yes" agrees.
      const mayChoose = !/^\P{L}*(?:yes|ok)/iu.test(words);
      const agreed = told.map(line => {
        if (CHARGES.test(line)) return 'pay';
        // "Confirm payment", "You are about to send €12" ask without the sign.
        const isAsked =
          (QUESTION.test(line) && !(mayChoose && /\bor\b/i.test(line))) ||
          /^(?:confirm\b|this will\b|you(?: a|['’])re about to\b|确认)/i.test(line);
        return isAsked ? line.replace(BEGINS, '').replace(/^confirm\b/i, 'complete') : '';
      });
      return isAnswer ? agreed.filter(Boolean).join('\n') : '';
    },
  };
}
