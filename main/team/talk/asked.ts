// Recognises in a person's message that they tell a teammate to approve something, or to notify them. It understands orders in English and
// Portuguese, and German words around them, as "bitte" and "nicht". Nothing is approved by that alone: the application asks the person
// first. It asks only after an order, as "Approve it" or "You can approve the SPEC". Somebody who reports, wonders, forbids, sets a
// condition or describes their product has ordered nothing.

/** Words that order an approval. */
const APPROVAL =
  /(?<!\p{L})(?:aprove|aprovar|aprova|approve|autorizo|aceite\s+(?:os?|as?|isso|isto|the))(?![\p{L}\d_])/iu

/** Words that order a notice. */
const SIGNAL =
  /(?<!\p{L})(?:sinaliz\p{L}*|(?:avise|avisar|avisa)(?!\p{L})|(?:signal|notify|ping)\s+me(?!\p{L}))/iu

/** Text that isn't the person's own: quotations, names in quotation marks, and code. */
const QUOTED =
  /^\s*>.*$|```[\s\S]*?(?:```|$)|`[^`]*`|"[^"]*"|“[^”]*”|„[^“”]*[“”]|«[^»]*»|(?<!\p{L})['‘][^'’\n]*['’](?!\p{L})/gmu

/** "Don't forget to": it looks like a prohibition, but is an order. */
const REMINDER =
  /(?<!\p{L})(?:do\s+not|don[’']?t|n[ãa]o)\s+(?:forget|hesitate|(?:te\s+|se\s+)?esque\p{L}+|hesit\p{L}+)(?:\s+(?:to|de|em))?(?!\p{L})/giu

/** Words before the verb that turn an order into a prohibition. */
const FORBIDS =
  /n[’']t(?!\p{L})|(?<!\p{L})(?:not|never|dont|cant|wont|cannot|without|nobody|avoid|instead of|n[ãa]o|nunca|jamais|sem|nem|ningu[ée]m|nicht|kein\p{L}*)(?!\p{L})/iu

/** The beginning of a part of a sentence that sets a condition: "if the tests pass, …" */
const CONDITION =
  /(?:^|[,\n–—(])\W*(?:(?:and|but|only|so|e|mas|só)\s+)*(?:if|unless|until|once|when\p{L}*|after|before|as\s+(?:soon|long)\s+as|provided|providing|assuming|suppos\p{L}+|imagin\p{L}+|in\s+case|should|se|caso|quando|depois|antes|assim\s+que|desde\s+que|wenn|falls|sobald)(?!\p{L})/iu

/** Matches the beginning of an order: nothing but these words may stand before its verb. */
const politely = (...more: string[]) =>
  new RegExp(
    `^(?:(?:${[
      'and|so|then|now|just|please|pls|also|ok|okay|yes|yeah|yep|sure|great|perfect|good|fine|alright|all right|lgtm',
      '(?:(?:it|this|that|all|everything) )?(?:looks|is) (?:good|great|fine|ok|okay|perfect)(?: to me)?',
      "go ahead|go on|feel free to|you (?:can|may|should)|i (?:want|need|would like) you to|i[’']d like you to",
      'e|então|agora|já|por favor|sim|claro|ótimo|otimo|perfeito|beleza|certo|você|voce|vc|tu|pode[sm]?',
      'bitte|ja|dann|jetzt|gut',
      ...more,
    ].join('|')})(?!\\p{L})[^\\p{L}\\d]*)*$`,
    'iu',
  )

const ORDERS_APPROVAL = politely('i|i hereby|i do|we|eu')
/** A question as "Can you ping me?" is an order here. */
const ORDERS_SIGNAL = politely('me|(?:can|could|would|will) you|you (?:could|must|have to)|when ready')

/** Words after the verb that restrict the order, put it off or take it back: "approve it tomorrow". */
const NOT_NOW =
  /(?<!\p{L})(?:if|unless|until|once|when|after|as\s+(?:soon|long)\s+as|provided|providing|assuming|in\s+case|only|except|but|or|not|nothing|none|no\s+one|tomorrow|tonight|later|next|se|quando|caso|depois|assim\s+que|desde\s+que|a\s+menos|só|somente|apenas|exceto|mas|ou|não|nada|amanhã|mais\s+tarde|wenn|falls|sobald|erst|nicht|nichts|morgen|aber|oder)(?!\p{L})/iu

/** A later part of the message that takes the order back: "Approve it. Oh no, wait." */
const TAKEN_BACK =
  /(?:[.!?;…,–—\n]|\s-)\s*(?:oh\W+|actually\W+|sorry\W+|n[ãa]o\W+)?(?:no(?=\s*(?:[,.!…]|$))|nope|(?:no\s+)?wait(?!\s+for)|hold\s+on|stop|scratch\s+that|(?:just\s+)?kidding|never\s*mind|not\s+yet|n[ãa]o(?=\s*(?:[,.!…]|$))|espera|calma|brincadeira|esque[çc]\p{L}*)(?!\p{L})/iu

/** Longer messages aren't searched. They have something else to say, and these patterns would take long. */
const LONGEST = 4000

/** A sentence with one of the words that are looked for. */
interface Sentence {
  /** The part of the sentence before the word. */
  before: string
  /** The part of the sentence after it. */
  after: string
  /** Everything after the word, to the end of the message. */
  rest: string
  isQuestion: boolean
}

/**
 * Finds the sentences that `pattern` matches. A single line break ends no sentence, since "Don't" may stand at the end of the line before.
 */
function sentencesWith(pattern: RegExp, text: string): Sentence[] {
  if (text.length > LONGEST) return []
  const ownWords = text.replace(QUOTED, ' … ').replace(REMINDER, '')
  const sentences: Sentence[] = []
  for (const { 0: sentence, index } of ownWords.matchAll(
    /(?:[^.!?;…\n]|[.!?;…](?!\s|$)|\n(?!\s*\n))+(?:[.!?;…]+|\n|$)/g,
  )) {
    const match = pattern.exec(sentence)
    if (!match) continue
    const end = match.index + match[0].length
    sentences.push({
      before: sentence.slice(0, match.index),
      after: sentence.slice(end),
      rest: ownWords.slice(index + end),
      isQuestion: /\?\W*$/.test(sentence),
    })
  }
  return sentences
}

/** The last part of what stands before the verb, from the last comma or dash on. */
const lastPart = (before: string): string =>
  before
    .split(/[,\n–—]|\s-\s/)
    .at(-1)!
    .trim()

/** In "No, approve it", the first word answers an earlier question and forbids nothing. */
const withoutAnswer = (before: string): string => before.replace(/^\W*(?:no|não|nao)\s*,/i, '')

/** Whether the sentence only reports what somebody has said: "Ana said approve". */
const isReported = (before: string): boolean =>
  /(?<!\p{L})(?:said|says|wrote|writes|ask(?:s|ed)|told|disse|diz|escreveu|pediu|sagte|schrieb)\W*$/iu.test(
    before,
  )

/** Whether the person orders an approval. A prohibition anywhere in the message counts more. */
export function humanAskedToApprove(text: string): boolean {
  const sentences = sentencesWith(APPROVAL, text).map(each => ({
    ...each,
    before: withoutAnswer(each.before),
  }))
  if (sentences.some(({ before, rest }) => FORBIDS.test(before) || TAKEN_BACK.test(rest))) return false
  return sentences.some(
    ({ before, after, isQuestion }) =>
      !isQuestion &&
      !CONDITION.test(before) &&
      !isReported(before) &&
      ORDERS_APPROVAL.test(lastPart(before)) &&
      !NOT_NOW.test(after),
  )
}

/** Whether the person wants to be notified. The teammate then waits for them. */
export const humanAskedToWait = (text: string): boolean =>
  sentencesWith(SIGNAL, text).some(
    ({ before }) =>
      !FORBIDS.test(withoutAnswer(before)) && !isReported(before) && ORDERS_SIGNAL.test(lastPart(before)),
  )
