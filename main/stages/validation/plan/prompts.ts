// Writes the prompts for two agents: one plans the scenarios, and the other judges the requirements once the browser has walked
// them.

import type { LlmReviewMode } from '../../../core/bridge/testing-policy'
import { fence } from '../../common/text'
import { SCREENS_PATH } from '../record/paths'
import type { ScenarioResult, ValidationPlan } from '../records'
import { MAX_SCENARIOS } from './parse'
import { MAX_STEPS } from './steps'

/** How many characters of the list of screens the agent gets. */
const LONGEST_SCREENS = 20_000

/**
 * Opens the instructions of both agents. An agent that stopped to ask something would end without
 * the block that is parsed.
 */
const headless = (role: string) =>
  `You run headless inside Plovin Arbenza as the ${role} of stage 09 (Automated validation). Nobody answers questions.`

/**
 * Only the planner gets this line, because it is sent to read the code; the verifier has a shorter
 * one of its own.
 */
const READ_ONLY =
  '- Never change files, and never run commands that change anything (installs, builds, git writes, servers).'
/**
 * Ends with a colon, so the example block has to be the next thing in the list. The planner's
 * answer is read out of such a block, and an answer without one counts as no plan.
 */
const LAST_BLOCK = '- End your final message with one fenced block marked json and nothing after it:'

/** `document` is the features document's file name. */
export const planProtocol = (document = 'PRODUCT.md'): string =>
  [
    headless('planner'),
    READ_ONLY,
    `- Read the requirements in <product>: ${document}, with every feature in scope and its acceptance criteria. When they are there, read also the screens and the code that serves each page.`,
    '- Plan end-to-end scenarios that Plovin runs with Playwright against the live test environment. A step is declarative, in one of these forms: {"action": "goto", "path": "/pricing"}, {"action": "expect_status", "status": 200}, {"action": "expect_text", "text": "visible text"}, {"action": "click", "text": "text of a link or button"}, {"action": "screenshot"}.',
    '- Each scenario starts with goto and expects something: a text or a status. Pages of errors often answer 200, too, so a status alone is for what is no page (a file, an API). Use texts that the page really shows (read the code). Plovin takes a screenshot at the end of every scenario.',
    '- If the app shows its texts in more than one language, write every text in one of them (its default) and name it as "locale", a BCP 47 tag such as pt-BR. Plovin opens the browser in that language.',
    '- If pages need a signed-in user, give "signIn": the path with the sign-in link and the link’s text, or null when the app has no sign-in. Mark each scenario "as" "user" (signed in) or "visitor" (signed out). Plovin signs in with a test account that the person gives it (username or e-mail and password, then any consent screen) before the user scenarios, and drops the session for the visitor ones.',
    '- Assume nothing about the test account’s data: it may have none yet. Prefer checks that hold for any account (screens, navigation, empty states, settings, forms that open), and say in the scenario’s name when it needs data that the account may not have.',
    `- At most ${MAX_SCENARIOS} scenarios and at most ${MAX_STEPS} steps each: one with more steps, or with a step of another form, isn’t run at all. Every requirement needs at least one scenario, and every feature in scope at least one requirement.`,
    LAST_BLOCK,
    '```json',
    '{',
    '  "locale": "en",',
    '  "signIn": {"path": "/", "click": "Sign in"} | null,',
    `  "scenarios": [{"id": "S-01", "feature": "the feature’s heading in ${document}", "name": "what it shows", "as": "visitor" | "user", "steps": [{"action": "goto", "path": "/"}, {"action": "expect_text", "text": "visible text"}]}],`,
    `  "requirements": [{"id": "R-01", "text": "the requirement, from ${document}", "scenarioIds": ["S-01"]}]`,
    '}',
    '```',
  ].join('\n')

/**
 * What both questions to the planner are made of. The second one repeats the whole first prompt
 * before it names the untried requirements, so it needs the same subject again.
 */
interface PlanSubject {
  projectName: string
  /** The address that is validated. */
  target: string
  /** The text of the features document. */
  product: string
  /** "PRODUCT.md v3 (approved in stage 02)" */
  productSource: string
  /** The text of the file at `SCREENS_PATH`. */
  screens: string | null
  /** The locale of the scenarios that earlier releases have passed. */
  locale?: string | undefined
}

/**
 * Sections are joined by blank lines, and those without content are left out entirely: no screens
 * section for null or an empty text, no language line without a locale. The list of screens is
 * trimmed before it is cut, so blank space at its start takes nothing from the 20,000 characters.
 * The locale matters because all scenarios are walked in one language: if the new ones were
 * written in another, the texts that earlier scenarios expect wouldn't be found.
 */
export const planPrompt = ({
  projectName,
  target,
  product,
  productSource,
  screens,
  locale,
}: PlanSubject): string =>
  [
    `Plan the end-to-end validation of “${projectName}”, live at ${target}.`,
    fence('product', product, source(productSource)),
    ...(screens ? [fence('screens', screens.trim().slice(0, LONGEST_SCREENS), source(SCREENS_PATH))] : []),
    'Read the code that serves each feature’s page to learn its route and the texts it shows. Paths are relative to the test URL.',
    ...(locale
      ? [`Write every text in ${locale}: Plovin also walks scenarios of earlier releases, which are in it.`]
      : []),
  ].join('\n\n')

/** Asks once more, for the requirements that the first answer has no scenario for. */
export const morePrompt = (
  subject: PlanSubject,
  { scenarios }: Pick<ValidationPlan, 'scenarios'>,
  untried: ValidationPlan['requirements'],
): string =>
  [
    planPrompt(subject),
    'You have planned this validation already. No scenario tries the requirements in <untried>, so they can’t be verified. Plan new scenarios for them, and answer with these alone: each requirement by its id, with the new scenarios that exercise it. A scenario that merely opens the page shows nothing of a requirement. Leave out what the steps can’t try, such as typing into a form: a person looks at it.',
    fence('untried', json(untried.map(({ id, text }) => ({ id, text })))),
    fence('planned', json(scenarios.map(({ key, name }) => ({ id: key, name })))),
  ].join('\n\n')

/**
 * An attribute for the section's opening tag. The space in front is part of it, since it directly
 * follows the tag's name. A double quote in the name would end the attribute early, so A".md is
 * written as A&quot;.md.
 */
const source = (name: string) => ` source="${name.replaceAll('"', '&quot;')}"`

/**
 * Stops at a colon because each mode finishes the sentence with its own condition.
 */
const JUDGE = '- For every requirement in <requirements>, decide whether the results prove it:'

/**
 * The modes differ in what may count against a requirement. The strict one gives a single
 * condition and leaves doubts to the agent. The balanced one also lists the only two grounds for a
 * refusal, so a scenario that passed but covers little still verifies its requirement, with the
 * doubt in the note. The Record type makes the compiler ask for an entry when a mode is added.
 */
const RULES: Record<LlmReviewMode, string[]> = {
  strict: [`${JUDGE} verified only when a scenario that exercises it passed.`],
  balanced: [
    `${JUDGE} verified when a scenario that exercises it passed.`,
    '- Answer verified false only when a scenario that exercises the requirement failed, or when no scenario exercises it at all. Doubts about how much a passing scenario covers, polish, or things to improve go in the note and are not a failure.',
  ],
}

/**
 * The rules are spread into the list because their number depends on the mode. In the answer,
 * requirementId repeats an id from the requirements section and evidence repeats ids from the
 * results, so the example has to use the same forms as the prompt, R-01 and S-01.
 */
export const verifyProtocol = (mode: LlmReviewMode = 'balanced'): string =>
  [
    headless('verifier'),
    '- Never change files and never run commands that change anything.',
    '- <results> has what each scenario did against the test environment, step by step: passed, flaky (passed on retry), or failed with the reason.',
    ...RULES[mode],
    LAST_BLOCK,
    '```json',
    '{',
    '  "summary": "two or three sentences for the reviewer: what holds, what failed, what to watch in production",',
    '  "requirementChecks": [{"requirementId": "R-01", "verified": true | false, "evidence": ["S-01"], "note": "one line"}]',
    '}',
    '```',
  ].join('\n')

/**
 * The requirements go in whole, with their scenarioIds. These are scenario keys, and the results
 * carry the same keys as their ids, which is how the agent finds the results that belong to a
 * requirement. Only the requirements are taken from the plan: the steps come with the results.
 */
export const verifyPrompt = (
  { requirements }: Pick<ValidationPlan, 'requirements'>,
  scenarios: readonly ScenarioResult[],
): string =>
  [
    'Check each requirement against what the scenarios did.',
    fence('requirements', json(requirements)),
    fence('results', json(scenarios.map(resultOf))),
  ].join('\n\n')

/**
 * Names the fields one by one, so anything else that a result holds stays out of the prompt, and a
 * new field reaches the agent only when it is added here. The key is renamed to id to match what
 * the evidence in the answer refers to. JSON drops fields that are undefined, so a result without
 * an error simply has no such line.
 */
const resultOf = ({ key, feature, name, steps, status, passedOnRetry, error }: ScenarioResult) => ({
  id: key,
  feature,
  name,
  steps,
  status,
  passedOnRetry,
  error,
})

/**
 * Indented, so that the agent gets one field per line. It doesn't change a closing tag inside a
 * text; that is left to the fence around it, so this output shouldn't go into a prompt without
 * one.
 */
const json = (value: unknown) => JSON.stringify(value, null, 2)
