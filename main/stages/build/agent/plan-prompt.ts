// The turn that prepares a phase: an agent writes the specs of its features and the files of its tasks.

import { fence } from '../../common/text'
import type { PhaseFeature } from '../phases/records'
import type { DesignFacts } from '../tasks/records'
import { designRefsTemplate } from '../tasks/templates'
import { existingProduct, ORDERS_RULE, type ProductFacts, points, sections } from './sections'

/**
 * Holds nothing of a single request, so it is the same for each phase. Every rule is one line that
 * begins with a dash: the tests find the rules by that, and fail when two are equal or when the
 * rule about whose words are orders is gone.
 */
export const PLAN_PROTOCOL = [
  'You are running headless inside Plovin Arbenza and prepare one build phase for implementation with the vask pack.',
  '- Nobody answers questions: never ask. Decide sensibly, and write the assumptions that you make into the FEATURE spec.',
  '- Write only under .vask/features/ and .vask/tasks/. Use Bash only to look around (ls, grep, cat, head, wc, git log, git status), never to change files; to search, use the Grep and Glob tools.',
  '- Write no application code in this step.',
  `- ${ORDERS_RULE}`,
].join('\n')

/**
 * What is null or empty here is mostly left out of the prompt together with its heading, so a
 * caller passes null rather than a text such as "none".
 */
export interface PlanRequest extends ProductFacts {
  /** The project's name. */
  project: string
  phase: { number: number; name: string; goal: string | null; exitCriteria: string[]; risks: string[] }
  /**
   * A feature with `changes` names the built one that it alters, and is then listed a second time,
   * under the request to plan only the difference.
   */
  features: readonly PhaseFeature[]
  /** The other phases of the plan. */
  others: readonly {
    number: number
    name: string
    /**
     * The agent reads these words as they are, in parentheses after the phase's name.
     */
    status: 'merged' | 'done' | 'later'
    /** The features' names. */
    features: readonly string[]
  }[]
  /** The number of the first new task. */
  firstTask: number
  /** The task files that an earlier attempt has left. */
  existing: readonly string[]
  /** Why the phase can't be built from those. Null: nothing is wrong with them. */
  problem: string | null
  /** The command pack's form of a feature's spec. Null: it isn't installed. */
  template: string | null
  /** Paths of the earlier stages' documents that the checkout has. */
  specFiles: readonly string[]
  /**
   * Decides two parts of the prompt that have to agree: the references in the task template and
   * the rule that explains how to fill them in.
   */
  design: DesignFacts
  /** The features document's file name. */
  featuresDoc?: string
}

/**
 * Puts the prompt together in the order in which the agent needs it: what the phase is, what to
 * read, what to write, what an earlier attempt has left, and last the form and rules of the tasks.
 * Parts that don't apply are passed as null, false or an empty list, and leave neither a heading
 * nor a gap.
 */
export function planPrompt(request: PlanRequest): string {
  const { project, phase, features, others, existing, problem, template, specFiles, design } = request
  const { featuresDoc = 'PRODUCT.md' } = request
  // Three digits, as in the names of the task files: 12 becomes "012". The template and the
  // numbering rule both get this text, so they can't name different first ids.
  const firstTask = String(request.firstTask).padStart(3, '0')
  const otherPhases = others.map(
    other => `Phase ${other.number} · ${other.name} (${other.status}): ${other.features.join(', ')}`,
  )
  // Filters and words the entries in one step: a feature "pay-change" that changes "pay" gives
  // "pay-change changes pay", and one without `changes` gives an empty list, which vanishes. When
  // none is left, the whole paragraph goes.
  const changedFeatures = features.flatMap(({ id, changes }) => (changes ? `${id} changes ${changes}` : []))
  // `existing` and `problem` are told independently: files of an interrupted attempt may be fine,
  // and then only have to be completed. Without any spec files, the joined list is an empty text,
  // and the agent is sent to the specs folder instead.
  return sections(
    `Prepare phase ${phase.number} · ${phase.name} of the ${project} MVP for implementation.`,
    phase.goal && `Phase goal: ${phase.goal}`,
    features.length > 0 &&
      `Features in this phase (VASK slug — name — effort — description):\n${fence('features', features.map(featureLine).join('\n'))}`,
    points(
      `These change a feature that is built already. The phase’s goal, ${featuresDoc} and DESIGN.md say what it must do now, its FEATURE spec what was built. Plan only the difference, and bring that spec up to date:`,
      changedFeatures,
    ),
    points('Exit criteria of the phase:', phase.exitCriteria),
    points('Known risks:', phase.risks),
    points('The other phases, for context only: don’t plan them.', otherPhases),
    `Read first: ${specFiles.join(', ') || '.vask/specs/'}. Then look at the codebase: the work of earlier phases may already be in it, and new tasks must build on it.`,
    existingProduct(request),
    whatToWrite(firstTask),
    existing.length > 0 &&
      `An earlier attempt was interrupted and left these task files: ${existing.join(', ')}. Review and complete them, keep their ids, and number new tasks after the highest one.`,
    problem &&
      `The tasks as they are can’t be built. ${problem} Mend that first, also where it means another id.`,
    taskTemplate(firstTask, design, featuresDoc),
    points('Rules for the tasks:', [
      'Each task is something Claude Code finishes in one go (about 15–40 minutes): one migration, one endpoint group, one screen, one job. Usually 2–6 tasks per feature, and at most 25 in the phase.',
      'depends_on lists only lower ids, from this phase or done in earlier phases.',
      'Tests belong to the task they cover, except test infrastructure.',
      ...designRule(design),
      'Respect the stack the specs decided. When the repository has no application yet, the first task scaffolds it, with lint, typecheck and a test runner.',
      'Acceptance criteria must be checkable by running something: tests, a command, a request.',
    ]),
    template &&
      `VASK’s FEATURE template, for the shape of FEATURE-<slug>.md:\n${fence('feature-template', template)}`,
  )
}

/**
 * Missing parts are dropped with their dash, so "pay", "Pay", no effort and "By card" give "- pay
 * — Pay — By card", not an empty place or "null".
 */
const featureLine = ({ id, name, effort, description }: PhaseFeature) =>
  `- ${[id, name, effort, description].filter(Boolean).join(' — ')}`

/**
 * Ids run on through all features of the phase instead of starting again in each folder, since
 * `depends_on` refers to tasks by id alone. The slugs become folder and file names, which is why
 * they have to be used exactly.
 */
const whatToWrite = (firstTask: string) => `For each feature of the phase, write:
1. The feature spec .vask/features/FEATURE-<slug>.md: what and why (motivation, first-version scope, user stories, screens, data, acceptance criteria). Keep it focused. One that exists stays as it is, unless its feature is changed.
2. Its tasks .vask/tasks/feature-<slug>/NNN-<short-kebab-title>.md, numbered from ${firstTask} upward across the whole phase: three digits, no gaps, no number used twice.
3. Its task index .vask/tasks/feature-<slug>/README.md, with the table "| ID | Título | Área | Prioridade | Estimativa | Status | Depende de |".
Use the slugs above exactly.`

/**
 * Shows the file filled in with the first real id instead of describing it. The tests cut this
 * block out of the prompt and parse it, so it has to stay a valid task file itself, placeholders
 * included.
 */
function taskTemplate(firstTask: string, design: DesignFacts, featuresDoc: string): string {
  // The design references follow the last spec reference without a line break in between, so
  // `designRefsTemplate` has to bring its own.
  const template = `---
id: ${firstTask}
title: Short imperative title
status: para implementar
feature: <slug>
area: backend | frontend | infra | data-model | auth | billing | observability | qa | design
priority: P0 | P1 | P2
estimate: S | M | L
depends_on: []
feature_refs:
  - ".vask/features/FEATURE-<slug>.md#<section>"
spec_refs:
  - ".vask/specs/SPEC.md#<section>"${designRefsTemplate(design)}
---

# ${firstTask} — Short imperative title

## Objetivo
## Escopo
## Fora de escopo
## Critérios de aceitação
- [ ] …
## Notas técnicas
## Riscos / dependências externas`
  // Only headings and contents follow the language of the features document. Keys and the status
  // stay as written, whatever that language is.
  return `Each task file has this front matter, with the keys exactly as written and the status always "para implementar":
${fence('task', template)}
Write the section headings and contents in the language ${featuresDoc} is written in.`
}

/** Tells how the tasks refer to the design's frames. */
function designRule({ screens, pen, figma }: DesignFacts): string[] {
  // With no frames to refer to, a single rule is left, and `design_refs` isn't mentioned. It is a
  // list all the same, because the caller spreads the result among the other rules.
  if (!screens && !pen && !figma) {
    return ['Frontend tasks name the DESIGN.md screen they implement, when there is one.']
  }
  // Exported screens and a Pen.dev file share one form of reference, so either is enough for it.
  // After the check above, at least one entry is left: with Figma alone, just the "figma:" form.
  const refs = [
    (screens || pen) &&
      '"pen:<frameId>" for the screen frames in .vask/design/screens.json (.vask/design/thumbs/<frameId>.png shows each one)',
    figma && '"figma:<nodeId>" for the frames of the Figma file',
  ].filter(Boolean)
  // Empty when there are only exported screens. The tasks then still list their frames, but the
  // agent is told to go by DESIGN.md and not to open a design tool.
  const tools = designTools({ pen, figma })
  return [
    `Every task that builds or changes UI (area frontend or design) lists in design_refs each screen frame it implements: ${refs.join('; ')}. Tasks without UI write "design_refs: []".`,
    tools
      ? `Read those frames in ${tools} before writing the task, and put in its "## Notas técnicas" what the implementation has to match: layout and sizes, the components it reuses, tokens (colors, type, spacing, radius) and the states it shows. Name the screen as DESIGN.md does.`
      : 'Name the screen as DESIGN.md does, and note in "## Notas técnicas" the components and states it shows.',
  ]
}

/** The design tools that the agent can use, as "Pen.dev and Figma". Empty without any. */
export const designTools = ({ pen, figma }: Omit<DesignFacts, 'screens'>): string =>
  [pen && 'Pen.dev', figma && 'Figma'].filter(Boolean).join(' and ')
