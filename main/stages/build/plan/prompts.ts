// The prompts of stage 05. Its agent splits the approved features into phases that are built one after the other.

import type { Project } from '../../../session/records'
import type { DocumentText } from '../../common/documents'
import { fence } from '../../common/text'
import { PLAN_FILE } from './plan-file'
import type { Change, CuratedPlan, ScopeFeature } from './records'

/**
 * The path comes from the same constant that generatePrompt uses, so both texts send the agent to
 * one file. The file has to hold nothing but JSON, since parsePlan rejects an answer with words
 * behind a code block; the summary goes into the reply instead.
 */
export const planProtocol = (featuresDoc: string): string =>
  [
    `You are running inside Plovin Arbenza, stage 05 — Phase breakdown: you turn the approved inputs (${featuresDoc}, or the SPEC, and DESIGN.md) into a build plan of sequential phases, which the user then curates before approving Build-plan.md. In the next stage a coding agent builds the phases, one pull request per phase.`,
    '- Never ask the user questions in this stage. Decide from the inputs, and list what you take for granted as assumptions for the user to confirm.',
    `- Write the result to ${PLAN_FILE} with the Write tool, as plain JSON (no comments, no code fences). Do not create or change any other file.`,
    '- Then reply with one or two sentences summarizing the plan (phases, weeks, anything notable).',
  ].join('\n')

/**
 * This is both the example printed in the prompt and the source of the phase fields in
 * CURRENT_FIELDS. A field added to the phase here is therefore also shown to the agent when it
 * plans again.
 */
const SHAPE = {
  summary: '2–3 sentences: how the release is sequenced, and why.',
  team: '1 reviewer + an AI coding agent',
  checkpoints: 'end of each phase',
  stack: ['Next.js', 'PostgreSQL', 'Stripe'],
  phases: [
    {
      number: 1,
      name: 'Foundation',
      goal: 'One sentence: what this phase delivers.',
      weeks: 4,
      features: ['member-directory', 'event-check-in'],
      exitCriteria: ['Staff check a guest in on the test environment.'],
      risks: ['The payment provider must approve the account.'],
    },
  ],
  assumptions: [{ id: 'single-tenant', text: 'Each club has an installation of its own.' }],
  estimates: [{ stage: 6, hours: 160, basis: '2 developers × 2 weeks, without AI agents' }],
}

/**
 * The fields of the current plan that the agent is shown: those that it writes itself, and those that tell what the user has
 * decided.
 */
const CURRENT_FIELDS = [
  'summary',
  'team',
  'checkpoints',
  'stack',
  'phases',
  ...Object.keys(SHAPE.phases[0] ?? {}),
  'userEdited',
  'assumptions',
  'id',
  'text',
  'confirmed',
  'unplanned',
]

/**
 * Everything the prompt is made from. Null and empty lists are normal values: each leaves out its
 * block, and some also change the rules, so a caller passes what it has and needs no other switch.
 */
export interface Planning {
  product: DocumentText | null
  design: DocumentText | null
  /** Null also where there is a features document: then the SPEC isn't needed. */
  spec: DocumentText | null
  /**
   * When empty, no ids are prescribed, and the rules ask for features as objects with a name and
   * effort of their own.
   */
  features: readonly ScopeFeature[]
  /** The plan as the user has edited it. Null before there is one. */
  current: CuratedPlan | null
  /** What the user wants to have changed. */
  feedback: string | null
  /** Paths of the checkout that the agent may read. */
  files: readonly string[]
  /**
   * When empty, both the list of stages and the rule on estimates are left out.
   */
  stages: readonly { number: number; name: string }[]
  /** The phases of the earlier plan that are built, or being built. */
  begun: readonly { number: number; name: string; features: readonly string[] }[]
  /** What may have changed in their features since. */
  changes: readonly Change[]
  /** The design has changed since. */
  isRedesigned?: boolean
  /** What the product is, in the user's words. */
  premise: string | null
  /** The file name of the features document, even when there is none: "PRODUCT.md" */
  featuresDoc: string
  /** The loop's iteration. Null in the first one, and where nothing was released yet. */
  iteration: number | null
  /** Iterations before this one ended without a release. */
  isUnreleased?: boolean
}

/**
 * Counted in UTF-16 units after trimming, so a premise of 5000 letters is cut to its first 4000.
 */
const LONGEST_PREMISE = 4000

/** The heading under which the features document lists what users have already. */
const SHIPPED = /^##\s+Shipped in earlier iterations\s*$/m

const json = (value: unknown) => JSON.stringify(value, null, 2)

/** The loop's iteration, from the second on. Null: the plan is for a new product. */
export const planIteration = ({
  iteration,
  pipelineKind,
}: Pick<Project, 'iteration' | 'pipelineKind'>): number | null =>
  pipelineKind !== 'linear' && Number.isInteger(iteration) && iteration > 1 ? iteration : null

/**
 * Collects the blocks in reading order: inputs first, then what is built already, the shape of the
 * file and the rules, and last the current plan and the feedback. The rules mention tags such as
 * <features>, <changes> and <stages>, so the condition for a block and the one for its rule have
 * to agree.
 */
export function generatePrompt(planning: Planning): string {
  const { product, design, spec, features, current, feedback, files, stages } = planning
  const versioned = ({ name, version }: DocumentText) => `The approved ${name} (version ${version})`
  // Descriptions stay out of this list. A missing priority or effort is written as null, so each
  // entry has the same four keys.
  const scope = features.map(({ id, name, priority, effort }) => ({ id, name, priority, effort }))
  const blocks = [
    product && `${versioned(product)} — the features in scope:\n${fence('product', product.content)}`,
    design && `${versioned(design)} — the screens and design system:\n${fence('design', design.content)}`,
    spec &&
      `${versioned(spec)} — there is no ${planning.featuresDoc}, so take the features from it:\n${fence('spec', spec.content)}`,
    isDesignOnly(planning) && designOnlyBlock(planning),
    scope.length > 0 && `The features to place, with the ids to use:\n${fence('features', json(scope))}`,
    iterationBlock(planning),
    files.length > 0 &&
      `You may read these files in the checkout for the stack and constraints: ${files.join(', ')}.`,
    stages.length > 0 &&
      `The stages of this project’s delivery pipeline (stage 06 builds the phases you plan):\n${fence(
        'stages',
        stages.map(({ number, name }) => `${number}. ${name}`).join('\n'),
      )}`,
    begunBlock(planning),
    changesBlock(planning),
    `Write ${PLAN_FILE} with this shape:\n${json(SHAPE)}`,
    `Rules:\n${rulesFor(planning).join('\n')}`,
    current && currentBlock(current),
    feedback && `Feedback from the user for this run:\n${feedback}`,
  ]
  // A condition that fails leaves false, null or an empty text in the list. All of these are
  // dropped here, so no gap shows where a block is missing.
  return blocks.filter(Boolean).join('\n\n')
}

/**
 * True only when the design is the sole input. With no input at all it is false, so the prompt
 * doesn't point to a DESIGN.md that isn't there.
 */
const isDesignOnly = ({ product, design, spec }: Planning) => !product && !spec && design !== null

function designOnlyBlock({ featuresDoc, premise }: Planning): string {
  // Trimmed before it is cut, so blanks at the start don't use up the length. A premise of nothing
  // but blanks becomes an empty text and is treated like a missing one.
  const description = premise?.trim().slice(0, LONGEST_PREMISE)
  const task = `There is no ${featuresDoc} or SPEC: this project builds an existing design. Take the features from the screens and flows in DESIGN.md (and the screens.json it names): one user-facing feature per screen or flow that does something.`
  return description
    ? `${task}\n\nWhat the product is, as the user described it when creating the project:\n${fence('premise', description)}`
    : task
}

function iterationBlock({ iteration, isUnreleased, product, features }: Planning): string | null {
  // Comes before the check of the iteration, so the agent is never told that a product without a
  // release is live. rulesFor looks at the iteration alone: it has to be null here as well for the
  // rules of a new product to apply.
  if (isUnreleased) {
    return 'Nothing of this product was released yet. An earlier attempt may have left code in this checkout: read it, and plan what is missing on top of it.'
  }
  if (iteration === null) return null
  // The hint is given only when the document really has that heading. The pattern has no global
  // flag, so test() keeps no position between calls and gives the same answer each time.
  const shipped =
    product && SHIPPED.test(product.content)
      ? ` (${product.name} lists them under “Shipped in earlier iterations”)`
      : ''
  // Must follow the condition of the features block in generatePrompt, or the text would point to
  // a list that isn't in the prompt.
  const listed = features.length ? ', listed in <features>' : ''
  return [
    `This is iteration ${iteration} of a loop pipeline. The product is already live: the features of the earlier iterations are built, and their code is in this checkout${shipped}.`,
    product
      ? `- Plan only the features in scope in ${product.name} — the ones iteration ${iteration} adds${listed}. Never plan a shipped feature again.`
      : `- Plan only what iteration ${iteration} adds; never plan what is already built.`,
    '- The phases build on the existing code: they extend its data model, screens and services instead of scaffolding the project again. Read the checkout to see what is there.',
  ].join('\n')
}

function begunBlock({ begun, features }: Planning): string | null {
  if (!begun.length) return null
  // The inner "features" are the names in one built phase and hide the outer list of the scope,
  // which the sentence below uses again.
  const phases = begun.map(
    ({ number, name, features }) => `- Phase ${number} · ${name}: ${features.join(', ') || 'no features'}`,
  )
  // The sentence on changes is added only when there is no list of features. The agent then makes
  // up the ids itself, so it has to be told to give a change its own.
  return [
    `These phases are built already, or being built. Keep each as it is: its number, its name and its features. Whatever is new goes into phases behind them, or it would never be built.${features.length ? '' : ' That holds for changes of what they have built, too: each is a feature with an id and a name of its own.'}`,
    ...phases,
  ].join('\n')
}

function changesBlock({ changes, featuresDoc, isRedesigned }: Planning): string | null {
  if (!changes.length) return null
  // Keys without a value are left out, because the rules below go by whether a key is there.
  // "before" is compared with null, so an empty earlier text still counts as one. A dropped
  // feature that once said "By mail." gets "before" and "dropped", but no "formerName".
  const list = changes.map(({ id, changes: { name, formerName, before, dropped } }) => ({
    id,
    changes: name,
    ...(formerName && { formerName }),
    ...(before !== null && { before }),
    ...(dropped && { dropped }),
  }))
  // Widens only the rule for changes without "before": their text is the same, so a new design is
  // the one other reason to plan them.
  const design = isRedesigned ? ', or where the code isn’t as DESIGN.md has it, which was changed since' : ''
  return [
    `What changes a feature of the built phases is work of its own, by an id of its own, in a phase behind them, whose goal says what is to change. "before" is what ${featuresDoc} said when it was built, where it says something else now:`,
    fence('changes', json(list)),
    '- An id that stands in the current plan is still to be built: keep it, unless the feedback asks otherwise.',
    '- With "before": plan the id, unless there is nothing to build, since only the wording is another or the code does it already.',
    `- Without "before": plan the id only when the feedback asks for such a change${design}.`,
    ...(changes.some(({ changes }) => changes.formerName)
      ? [
          '- With "formerName", the feature only has another name now. Plan its id when people see the old name in the product.',
        ]
      : []),
    ...(changes.some(({ changes }) => changes.dropped)
      ? ['- A dropped feature stays in the product. Plan its id only when the feedback asks to take it out.']
      : []),
  ].join('\n')
}

/**
 * Builds the rules that go with the blocks of the prompt. The numbers in them guide the agent but
 * are not enforced here; the parser has wider limits of its own and takes up to seven phases and
 * up to 26 weeks for each.
 */
function rulesFor(planning: Planning): string[] {
  const { iteration, features, changes, stages, product, spec } = planning
  const source = product?.name ?? (spec ? 'the SPEC' : 'DESIGN.md')
  // Differs from the line above only for a design: the language rule needs the name of the file,
  // while the rule on features reads better with plain words. In both, the product document goes
  // before the SPEC and the SPEC before the design.
  const sourceOfFeatures = product?.name ?? (spec ? 'the SPEC' : 'the design')
  // The second text ends with a comma because it closes an inserted phrase; the sentence goes on
  // with "and never from the phases’ weeks".
  const estimatedWork =
    iteration === null
      ? 'the product’s scope'
      : `the features iteration ${iteration} adds on top of the existing code, not the whole product,`
  return [
    iteration === null
      ? '- 2 to 5 phases that run one after the other, or one when there is little to build: never invent work to reach the number. Each delivers something a user can try. Foundations (data model, auth, imports) and Must features come first; later phases build on earlier ones.'
      : '- 1 to 3 phases that run one after the other. Each delivers something a user can try on top of the live product. Features that others in this iteration depend on and Must features come first.',
    '- weeks: whole weeks per phase, 1 to 8, sized from its features’ effort (S: a few days, M: about a week, L: two to three weeks, XL: more) for one reviewer working with an AI coding agent.',
    features.length
      ? `- features: every id from <features> exactly once, in build order. Use only those ids${changes.length ? ', and those from <changes>' : ''}.`
      : `- features: kebab-case ids of ${sourceOfFeatures}’s user-facing features, each once, in build order. Write them as objects {"id", "name", "effort"} instead of plain ids, because there is no list that names them.`,
    '- name: one to three words ("Foundation", "Engagement"). goal: one sentence.',
    '- exitCriteria: one or two observable sentences that a reviewer can check at the end of the phase.',
    '- risks: at most two real risks of the phase (external approvals, unknowns, cross-cutting work), one short line each; [] when there are none.',
    '- stack: the main technologies, 2 to 5, from the inputs and the checkout.',
    '- assumptions: 2 to 6 decisions the plan takes for granted that the user should confirm (hosting, integrations, tenancy, data), each with a short kebab-case id.',
    ...(stages.length
      ? [
          `- estimates: one entry per stage in <stages>, {"stage": number, "hours", "basis"}: the hours a conventional human team working without AI agents would need for that stage’s work (product manager for the premise, specs and features; designer for the identity and screens; developers for the build; QA for testing and validation; DevOps for deploys). Count every person’s hours (two developers for a week: about 80) and give a one-line basis. Size them from ${estimatedWork} and never from the phases’ weeks, which assume an AI coding agent.`,
        ]
      : []),
    `- Write names, goals, criteria, risks, assumptions and the summary in the language ${source} is written in.`,
  ]
}

function currentBlock(plan: CuratedPlan): string {
  // For a phase that wasn't edited the value is undefined instead of false, and JSON.stringify
  // leaves such a key out. So "userEdited" stands only where the user has changed something.
  const phases = plan.phases.map(phase => ({ ...phase, userEdited: phase.edited || undefined }))
  const unplanned = plan.unplanned.length ? plan.unplanned : undefined
  // An array as the second argument lets only the listed keys through, on every level. That drops
  // "edited", "startWeek" and the estimates, while "weeks", listed for the phases, also lets the
  // plan's total through. A new key has to be in CURRENT_FIELDS, or it disappears without an
  // error.
  return [
    'This is a regeneration. The current plan, as the user curated it (they may have moved features between phases):',
    fence('current', JSON.stringify({ ...plan, phases, unplanned }, CURRENT_FIELDS, 2)),
    '- Keep the user’s placement of features and the "userEdited" phases unless the feedback asks otherwise.',
    '- Assumptions with "confirmed": true were confirmed by the user: keep their id and text. You may revise or drop the unconfirmed ones.',
    '- Keep the ids of assumptions that stay.',
  ].join('\n')
}
