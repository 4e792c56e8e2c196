// What a person asks for in their own words, in English and Portuguese. Words approve nothing: they lead at most to a
// question. Only an order does even that ("Approve it", "You can approve the SPEC"), not a word in the middle of something
// else: who reports, wonders, forbids, sets a condition or describes their product has ordered nothing.

const APPROVAL =
  /(?<!\p{L})(?:aprove|aprovar|aprova|approve|autorizo|aceite\s+(?:os?|as?|isso|isto|the))(?![\p{L}\d_])/iu

const SIGNAL =
  /(?<!\p{L})(?:sinaliz\p{L}*|(?:avise|avisar|avisa)(?!\p{L})|(?:signal|notify|ping)\s+me(?!\p{L}))/iu

/** Words of somebody else: what an answer quotes, a name of something, a piece of code. */
const QUOTED =
  /^\s*>.*$|```[\s\S]*?(?:```|$)|`[^`]*`|"[^"]*"|“[^”]*”|„[^“”]*[“”]|«[^»]*»|(?<!\p{L})['‘][^'’\n]*['’](?!\p{L})/gmu

/** "Don't forget to approve" forbids nothing. */
const REMINDER =
  /(?<!\p{L})(?:do\s+not|don[’']?t|n[ãa]o)\s+(?:forget|hesitate|(?:te\s+|se\s+)?esque\p{L}+|hesit\p{L}+)(?:\s+(?:to|de|em))?(?!\p{L})/giu

const FORBIDS =
  /n[’']t(?!\p{L})|(?<!\p{L})(?:not|never|dont|cant|wont|cannot|without|nobody|avoid|instead of|n[ãa]o|nunca|jamais|sem|nem|ningu[ée]m|nicht|kein\p{L}*)(?!\p{L})/iu

/** How a part of a sentence begins that only says under which condition the rest holds. */
const CONDITION =
  /(?:^|[,\n–—(])\W*(?:(?:and|but|only|so|e|mas|só)\s+)*(?:if|unless|until|once|when\p{L}*|after|before|as\s+(?:soon|long)\s+as|provided|providing|assuming|suppos\p{L}+|imagin\p{L}+|in\s+case|should|se|caso|quando|depois|antes|assim\s+que|desde\s+que|wenn|falls|sobald)(?!\p{L})/iu

/** Nothing but these may stand between the beginning of an order and its verb. */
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
/** "Can you ping me?" asks for it, too. */
const ORDERS_SIGNAL = politely('me|(?:can|could|would|will) you|you (?:could|must|have to)|when ready')

/** What is said behind it, and takes it back or puts it off. */
const NOT_NOW =
  /(?<!\p{L})(?:if|unless|until|once|when|after|as\s+(?:soon|long)\s+as|provided|providing|assuming|in\s+case|only|except|but|or|not|nothing|none|no\s+one|tomorrow|tonight|later|next|se|quando|caso|depois|assim\s+que|desde\s+que|a\s+menos|só|somente|apenas|exceto|mas|ou|não|nada|amanhã|mais\s+tarde|wenn|falls|sobald|erst|nicht|nichts|morgen|aber|oder)(?!\p{L})/iu

const TAKEN_BACK =
  /(?:[.!?;…,–—\n]|\s-)\s*(?:oh\W+|actually\W+|sorry\W+|n[ãa]o\W+)?(?:no(?=\s*(?:[,.!…]|$))|nope|(?:no\s+)?wait(?!\s+for)|hold\s+on|stop|scratch\s+that|(?:just\s+)?kidding|never\s*mind|not\s+yet|n[ãa]o(?=\s*(?:[,.!…]|$))|espera|calma|brincadeira|esque[çc]\p{L}*)(?!\p{L})/iu

/** Who sends pages has something else to say, and the patterns would take long to search them. */
const LONGEST = 4000

interface Said {
  /** In the same sentence. */
  before: string
  after: string
  /** To the end of the text. */
  rest: string
  isQuestion: boolean
}

/** Every sentence that speaks of it, parted where it does. A new line alone ends none: "Don't" may stand on the one before. */
function sentencesWith(pattern: RegExp, text: string): Said[] {
  if (text.length > LONGEST) return []
  const own = text.replace(QUOTED, ' … ').replace(REMINDER, '')
  const said: Said[] = []
  for (const { 0: sentence, index } of own.matchAll(
    /(?:[^.!?;…\n]|[.!?;…](?!\s|$)|\n(?!\s*\n))+(?:[.!?;…]+|\n|$)/g,
  )) {
    const found = pattern.exec(sentence)
    if (!found) continue
    const end = found.index + found[0].length
    said.push({
      before: sentence.slice(0, found.index),
      after: sentence.slice(end),
      rest: own.slice(index + end),
      isQuestion: /\?\W*$/.test(sentence),
    })
  }
  return said
}

/** The part of the sentence that the verb stands in. */
const lastPart = (before: string): string =>
  before
    .split(/[,\n–—]|\s-\s/)
    .at(-1)!
    .trim()

/** "No, approve it": the first word answers something else. */
const withoutAnswer = (before: string): string => before.replace(/^\W*(?:no|não|nao)\s*,/i, '')

const isReported = (before: string): boolean =>
  /(?<!\p{L})(?:said|says|wrote|writes|ask(?:s|ed)|told|disse|diz|escreveu|pediu|sagte|schrieb)\W*$/iu.test(
    before,
  )

export function humanAskedToApprove(text: string): boolean {
  const said = sentencesWith(APPROVAL, text).map(each => ({ ...each, before: withoutAnswer(each.before) }))
  if (said.some(({ before, rest }) => FORBIDS.test(before) || TAKEN_BACK.test(rest))) return false
  return said.some(
    ({ before, after, isQuestion }) =>
      !isQuestion &&
      !CONDITION.test(before) &&
      !isReported(before) &&
      ORDERS_APPROVAL.test(lastPart(before)) &&
      !NOT_NOW.test(after),
  )
}

export const humanAskedToWait = (text: string): boolean =>
  sentencesWith(SIGNAL, text).some(
    ({ before }) =>
      !FORBIDS.test(withoutAnswer(before)) && !isReported(before) && ORDERS_SIGNAL.test(lastPart(before)),
  )
