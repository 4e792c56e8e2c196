// What a person asks for in their own words, in English and Portuguese. Words approve nothing: they lead at most to a
// question. A sentence that forbids, wonders or sets a condition doesn't even do that.

const APPROVAL =
  /\b(?:aprove|aprovar|aprova|approve|autorizo)\b|\bpode[sm]?\s+aprov|\baceite\s+(?:o|a|isso|the)/i

const SIGNAL = /\bsinaliz|\b(?:avise|avisar|avisa)\b|\b(?:signal|notify|ping)\s+me\b/i

/** "Don't forget to approve" forbids nothing. */
const REMINDER = /\b(?:do\s+not|don[’']?t|n[ãa]o)\s+(?:forget|hesitate|(?:te\s+|se\s+)?esque\w+|hesit\w+)/gi

/** "No, approve it": the first word answers something else. */
const ANSWER = /^\W*n(?:o|ão|ao)\s*,/i

const FORBIDS =
  /n[’']t\b|\b(?:not|never|dont|cant|wont|cannot|without|nobody|avoid|instead of|let me|let us|n[ãa]o|nunca|jamais|sem|nem|ningu[ée]m)(?!\w)/i

const WONDERS = new RegExp(
  [
    String.raw`\b(?:should|shall|whether|if|unless|until|before|after|once|who|what|when|where|why|how|which)\b`,
    String.raw`\b(?:se|caso|antes|depois|quem|quando|onde|como|por\s?qu[eê]|qual|quais|o\s+que|devo|devemos|deveria\w*|posso)(?!\w)`,
    // Only where it begins: "You can approve it" is no question.
    String.raw`^\W*(?:(?:and|but|so|e|mas)\s+)?(?:can|could|would|will|may|might|must|is|are|was|does|did|has|have|am|do\s+(?:i|we|you|they)|seria|vale)\b`,
  ].join('|'),
  'i',
)

const TAKEN_BACK = /\b(?:not yet|nothing|none of|nada|ainda n[ãa]o)\b/i

interface Asked {
  before: string
  after: string
  isQuestion: boolean
}

/** The sentences that speak of it, parted where they do. */
function sentencesWith(pattern: RegExp, text: string): Asked[] {
  const sentences = text.replace(REMINDER, '').split(/(?<=[.!?;…])\s+|\n+/)
  return sentences.flatMap(sentence => {
    const words = sentence.replace(ANSWER, '')
    const found = pattern.exec(words)
    if (!found) return []
    const after = words.slice(found.index + found[0].length)
    return { before: words.slice(0, found.index), after, isQuestion: /\?\W*$/.test(words) }
  })
}

export function humanAskedToApprove(text: string): boolean {
  const said = sentencesWith(APPROVAL, text)
  if (said.some(({ before, after }) => FORBIDS.test(before) || TAKEN_BACK.test(after))) return false
  return said.some(({ before, isQuestion }) => !isQuestion && !WONDERS.test(before))
}

/** "Can you ping me?" asks for it too. */
export const humanAskedToWait = (text: string): boolean =>
  sentencesWith(SIGNAL, text).some(
    ({ before }) => !FORBIDS.test(before) && !/^\W*(?:how|why|como|por\s?qu[eê])(?!\w)/i.test(before),
  )
