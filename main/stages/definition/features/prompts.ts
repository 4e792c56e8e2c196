// The prompts for stage 02's agent. It writes the feature list of a first release, or what a later iteration adds to a
// product that is live already.

import type { BacklogItem } from '../../../session/records'
import { fence } from '../../common/text'
import { deltaOf } from './list'
import type { DecidedFeature, Feature, ShippedFeature, Stage02Inputs } from './records'

/** The file that the agent writes the list into. */
export const FEATURES_FILE = '.vask/specs/features.json'

/**
 * The part of the instructions that holds for both kinds of run, one bullet to a string.
 * featuresProtocol joins them with line breaks, so an entry needs its own dash and must not end in
 * one. The result is the file named in FEATURES_FILE; the reply in the chat is only a summary.
 */
const PROTOCOL = [
  'You are running inside Plovin Arbenza, stage 02 — Features: you turn the approved SPEC.md into the release’s feature list, which the user then curates (include/exclude, edit) before approving it.',
  '- Never ask the user questions in this stage. Decide from the SPEC and the instructions, and note assumptions in a feature’s rationale.',
  `- Write the result to ${FEATURES_FILE} with the Write tool, as plain JSON (no comments, no code fences). Do not create or change any other file.`,
  '- Then reply with one or two sentences summarizing the list (features per priority, anything notable).',
]

/**
 * `laterIteration` is the number of the iteration when the product is live already (see `deltaOf`). Null: this is the
 * first release.
 */
export function featuresProtocol(laterIteration: number | null): string {
  if (laterIteration === null) return PROTOCOL.join('\n')
  const live = `- This is iteration ${laterIteration} of a loop pipeline: the product is already live with the features of the earlier iterations. The list holds only what iteration ${laterIteration} adds; never list a shipped feature again.`
  // Spreads into a new array, so the shared PROTOCOL stays at its own lines however often this is
  // called.
  return [...PROTOCOL, live].join('\n')
}

/**
 * Serves twice: generatePrompt prints it as the shape to write, and its first feature's keys
 * become the start of CURRENT_FIELDS. A field added to or taken from that feature therefore
 * changes both what the agent is asked for and what it sees of the current list. "dependsOn" shows
 * the two permitted kinds of entry, a feature's id and the name of an external service.
 */
const EXAMPLE: { summary: string; features: Feature[] } = {
  summary: '2–4 sentences: what this release delivers and for whom.',
  features: [
    {
      id: 'event-check-in',
      name: 'Event check-in',
      description: 'Staff check guests in at the door by scanning their ticket.',
      priority: 'must',
      phase: 1,
      effort: 'M',
      dependsOn: ['ticket-sales', 'Stripe'],
      rationale: 'Why this priority, in one sentence.',
      acceptance: ['A valid ticket is accepted once and refused the second time.'],
    },
  ],
}

/** The fields of the current list that the agent is shown: those that it writes itself, and what the user has decided. */
const CURRENT_FIELDS = [
  ...Object.keys(EXAMPLE.features[0] ?? {}),
  'answers',
  'included',
  'userAdded',
  'userEdited',
]

/** All that the prompt depends on. */
export interface Generation {
  /** The text of SPEC.md. */
  spec: string
  specVersion: number
  inputs: Stage02Inputs
  /** The list as the user has edited it. Null: there is none yet. */
  current: readonly DecidedFeature[] | null
  /** What the user wants to be different. */
  feedback: string | null
  /**
   * Their ids matter beyond this prompt's text: the agent is asked to return them in a feature's
   * "answers".
   */
  backlog: readonly BacklogItem[]
  /** What earlier iterations have released. */
  shipped: readonly ShippedFeature[]
  /** What they have built and never released. */
  built: readonly ShippedFeature[]
  /** The number of the iteration. Null in the first one, and as long as nothing was released. */
  iteration: number | null
}

const json = (value: unknown) => JSON.stringify(value, null, 2)

/**
 * Builds the prompt from its argument alone, as blocks that are each present or left out. The text
 * for a later iteration repeats what featuresProtocol says with a number, so both have to be given
 * the same one, or the agent reads two accounts of which iteration this is.
 */
export function generatePrompt(generation: Generation): string {
  const { spec, specVersion, inputs, current, feedback, backlog, shipped, built, iteration } = generation
  const laterIteration = deltaOf(iteration, shipped)
  // An entry that doesn't apply has to come out falsy (false, null or an empty string), as the
  // filter at the end drops just those. An empty current list is not null, so it still gets its
  // block, with "[]" in it.
  const blocks = [
    `The approved SPEC.md (version ${specVersion}) — the input of this stage:\n${fence('spec', spec)}`,
    laterIteration !== null && shippedBlock(laterIteration, generation),
    built.length > 0 && builtBlock(built),
    `Write ${FEATURES_FILE} with this shape:\n${json(EXAMPLE)}`,
    `Rules:\n${rulesFor(laterIteration, generation).join('\n')}`,
    inputs.instructions && `Instructions from the user for this run:\n${inputs.instructions.trim()}`,
    backlog.length > 0 && backlogBlock(backlog, [...shipped, ...built], laterIteration),
    current && currentBlock(current, [...shipped, ...built]),
    // Without a list or a live product, there is nothing that feedback could be about.
    (current || laterIteration !== null) && feedback && `Feedback from the user for this run:\n${feedback}`,
  ]
  return blocks.filter(Boolean).join('\n\n')
}

function rulesFor(laterIteration: number | null, { inputs, shipped }: Generation): string[] {
  // A later iteration can come without a list of shipped features. The rules then must not point
  // to <shipped>, because shippedBlock writes no such block in that case.
  const hasShippedList = shipped.length > 0
  return [
    `- Prioritization: ${inputs.prioritization}. "must": the release can’t ship without it · "should": important, in the release if time allows · "could": nice to have · "wont": explicitly out of this release.`,
    `- Target release: ${inputs.targetRelease || 'v1'}. Size the must and should features to fit it.`,
    ...(laterIteration === null ? firstReleaseRules() : laterIterationRules(laterIteration, hasShippedList)),
    '- effort: "S" (a few days), "M" (about a week), "L" (two to three weeks), "XL" (more).',
    `- dependsOn: ids of other features in the list${hasShippedList ? ' or in <shipped>' : ''}, or names of external services or APIs the feature needs; [] when none.`,
    '- acceptance: 2 to 4 observable criteria.',
    ...(laterIteration === null
      ? []
      : [`- summary: what iteration ${laterIteration} adds to the live product, and for whom.`]),
    '- Order by phase, then priority.',
    '- Write names, descriptions, rationales and criteria in the language the SPEC is written in.',
  ]
}

/**
 * Has no full stop, because the two sets of rules go on differently: the first release ends the
 * sentence here, a later iteration adds which ids are forbidden. NAME_RULE has no dash, as it
 * follows on the same line.
 */
const ID_RULE = '- id: short kebab-case, unique'
const NAME_RULE = 'name: 2–4 words. description: one line, under 70 characters (details go in acceptance).'

const firstReleaseRules = () => [
  '- 8 to 20 features: user-facing capabilities taken from the SPEC (screens, flows, integrations, compliance), not technical tasks. Fewer when the SPEC has fewer: never invent one to reach the number.',
  `${ID_RULE}. ${NAME_RULE}`,
  '- phase: the SPEC’s delivery phase (its “Fases de Entrega” / delivery phases section), 1-based; 1 when the SPEC has none.',
]

const laterIterationRules = (iteration: number, hasShippedList: boolean) => [
  `- 1 to 12 features: only what iteration ${iteration} adds to the live product — new user-facing capabilities (screens, flows, integrations, compliance) or changes to shipped ones, not technical tasks.`,
  `${ID_RULE}, and never an id of a shipped feature${hasShippedList ? ' (<shipped>)' : ''}. ${NAME_RULE}`,
  `- phase: the build order within iteration ${iteration}, 1 to 3: 1 for what can be built first, 2 or 3 only for a feature that needs another new one to land first; 1 for all when they don’t depend on each other.`,
]

/** What is live already, and where the new features are to be taken from. */
function shippedBlock(
  laterIteration: number,
  { shipped, backlog, inputs, current, feedback }: Generation,
): string {
  // Names only blocks that generatePrompt puts further down, so each condition here has to agree
  // with the one there. Feedback needs no further check: this function runs for later iterations
  // only, and for those the feedback block is written whenever there is feedback.
  const sources = [
    backlog.length > 0 && 'the backlog',
    inputs.instructions && 'the user’s instructions',
    current?.length && 'the current list',
    feedback && 'the feedback',
  ].filter(Boolean)
  // Three sources give "the backlog, the user’s instructions and the feedback". With one, the
  // first part is an empty string and is filtered out, which leaves "the backlog" alone. With
  // none, both parts go and the result is empty, which selects the text that lets the agent
  // propose features from the SPEC.
  const sourceNames = [sources.slice(0, -1).join(', '), sources.at(-1)].filter(Boolean).join(' and ')
  const live = `This is iteration ${laterIteration} of a loop pipeline. The product is already live with`
  return [
    shipped.length
      ? `${live} these features, built in earlier iterations — their code is in this checkout. Don’t list them again:\n${fence('shipped', featureList(shipped))}`
      : `${live} the features of earlier iterations — their code is in this checkout, and the earlier features document is in .vask/specs/. Look there before proposing, and don’t list them again.`,
    sourceNames
      ? `- List only the features iteration ${laterIteration} adds, taken from ${sourceNames} below. Take other features from the SPEC only when asked to there.`
      : `- There is no backlog or instruction for iteration ${laterIteration}: propose the next most valuable features of the SPEC that haven’t shipped yet.`,
  ].join('\n')
}

const featureList = (features: readonly ShippedFeature[]) =>
  json(
    features.map(({ id, name, description, iteration }) => ({
      id,
      name,
      description: description || null,
      iteration,
    })),
  )

/**
 * Kept apart from the shipped ones because these aren't live yet. For the check on repeated ids,
 * generatePrompt joins both lists.
 */
const builtBlock = (built: readonly ShippedFeature[]) =>
  `Earlier iterations have built these features as well, and the next release brings them — their code is in this checkout. Don’t list them again:\n${fence('built', featureList(built))}`

function backlogBlock(
  backlog: readonly BacklogItem[],
  existing: readonly ShippedFeature[],
  laterIteration: number | null,
): string {
  // Compares the id of the item's source, not the item's own id, with the features that exist
  // already.
  const isChange = ({ source }: BacklogItem) => existing.some(({ id }) => id === source.id)
  // An item from "feature_selection" whose source has the id "check-in" gets "featureId":
  // "check-in". For other items the spread adds nothing, so the key is missing instead of null,
  // and the rule about items with a "featureId" passes them by.
  const list = backlog.map(({ id, kind, title, description, source }) => ({
    id,
    kind,
    title,
    description: description || null,
    ...(source.type === 'feature_selection' && source.id && { featureId: source.id }),
    source: source.type,
  }))
  // Without a full stop, since the first release closes the sentence and a later iteration
  // continues it after a semicolon.
  const answer = 'Feedback and incidents become the feature that answers them'
  return [
    'Backlog collected for this iteration (from the previous release):',
    fence('backlog', json(list)),
    laterIteration === null
      ? `- For each item write a feature, unless the product already covers it. ${answer}.`
      : `- For each item write a feature, unless a shipped feature already does what it asks. ${answer}; a change to a shipped feature is a new feature with its own id, named for what changes.`,
    '- An item with a "featureId" was a feature of an earlier release that was moved to the backlog: keep that id as the feature’s id.',
    ...(backlog.some(isChange)
      ? [
          '- Where the product has a feature with that id already, the item says what it is to become: list it under that id all the same, as it is to be.',
        ]
      : []),
    '- Give each feature that answers items of the backlog their ids as "answers": ["…"]. Once it is released, these items are done, and all others are asked for again.',
  ].join('\n')
}

function currentBlock(current: readonly DecidedFeature[], existing: readonly ShippedFeature[]): string {
  // The blocks on shipped and built features say not to list them again. If the current list has
  // one of those ids, the agent would have two opposite orders, and could drop the feature; the
  // extra line below settles that in favour of the list.
  const hasChange = current.some(({ id }) => existing.some(feature => feature.id === id))
  // JSON.stringify leaves out keys that are undefined, so a mark appears only where it is true.
  // "added" and "edited" themselves aren't in CURRENT_FIELDS and don't reach the prompt.
  const list = current.map(row => ({
    ...row,
    userAdded: row.added || undefined,
    userEdited: row.edited || undefined,
  }))
  // Given an array as its second argument, JSON.stringify writes only the keys named there, and
  // does so at every depth. Lists of strings such as "acceptance" pass whole, but an object nested
  // in a feature would lose each key that CURRENT_FIELDS doesn't name. That is also why this
  // doesn't go through json().
  return [
    'This is a regeneration. The current list, as the user curated it:',
    fence('current', JSON.stringify(list, CURRENT_FIELDS, 2)),
    '- Keep the ids of features that still exist; give new features new ids.',
    ...(hasChange
      ? [
          '- Where an earlier iteration has built a feature with the same id, this list says what it has become or is to become: keep it in the list.',
        ]
      : []),
    '- "userAdded" features were added by the user and "userEdited" ones were edited by the user: keep their values unless the feedback asks otherwise.',
    '- "included": false means the user moved the feature to the backlog. Keep it in the list; the app keeps the user’s include/exclude choices.',
  ].join('\n')
}
