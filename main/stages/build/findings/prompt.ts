// The prompts of the agent that mends one finding of a check.

import { CHECKS, type CheckKey } from '../../../../common/checks'
import { placeOf } from '../../common/findings'
import type { FindingRecord } from '../../common/records'
import { codeBlock } from '../../common/text'
import { COMMON_RULES, NO_GIT_RULE, REQUIREMENTS_RULE } from '../agent/sections'

/**
 * The list becomes one text with a rule per line. Its closing rule asks for either COMMIT or
 * BLOCKED as the last line, so a finished fix and a refusal can be told apart by the final
 * message. A false positive also ends in BLOCKED, which keeps the agent from hiding it with an
 * ignore comment.
 */
export const FIX_PROTOCOL = [
  'You are running headless inside Plovin Arbenza and fix one finding of stage 07 (Testing) in the project checkout, on the stage’s branch. Nobody answers questions.',
  `- ${NO_GIT_RULE} Plovin commits your change and runs the check again.`,
  '- Don’t edit .vask/ (specs, tasks, reports).',
  '- Fix the cause. Don’t silence the tool (eslint-disable, nosemgrep, NOSONAR, @ts-ignore, skipped tests), unless the finding is a genuine false positive: then explain why in BLOCKED instead.',
  '- Keep the change small and in the project’s style, and keep the existing tests passing.',
  `- ${REQUIREMENTS_RULE}`,
  COMMON_RULES,
  `- End your final message with exactly one of these lines:
  COMMIT: <a conventional commit subject for the change, e.g. "fix(auth): validate the redirect target">
  BLOCKED: <one sentence: why it can’t be fixed here, and what the user has to decide>`,
].join('\n')

/**
 * Holds what fixPrompt puts into its text. Where an optional field is missing, its line is left
 * out, except for featuresDoc, which falls back to a fixed path.
 */
export interface FindingToFix {
  /** The project's name. */
  project: string
  finding: FindingRecord
  /**
   * Looked up in CHECKS for the name in the prompt's first sentence, so it has to be one of that
   * table's keys.
   */
  check: CheckKey
  /** What runs the check: "ESLint" */
  tool: string
  /** The command of the check, by which the agent can confirm its fix. */
  command?: string | null
  /** The path of the features document. */
  featuresDoc?: string
  /** Why an earlier fix hasn't mended it, as when the repository's own check has refused the commit. */
  earlierReason?: string | null
}

/** Rules of the application's own findings begin so: "plovin.missing.tests" */
const OWN_RULE = 'plovin.'

/** What the agent has to do when a part of the project's set-up is missing, by the finding's rule. */
const ASSIGNMENTS: Record<string, (featuresDoc: string) => string> = {
  'missing.tests': () =>
    'Add a unit test runner (Vitest, unless the project already uses Jest) as a dev dependency with the project’s package manager, a "test" script, and unit tests for the core logic (domain functions, API handlers, data access). Run them until they pass.',
  'missing.tests.python': () =>
    'Add pytest to the project’s development requirements, and unit tests for the core logic (domain functions, API handlers, data access). Run them until they pass.',
  'missing.tests.go': () =>
    'Write unit tests for the core logic (domain functions, API handlers, data access) with Go’s own testing package. Run "go test ./..." until they pass.',
  'missing.linter.python': () =>
    'Add Ruff to the project’s development requirements, with its settings in pyproject.toml. Fix what "ruff check" reports, or tune the settings where a rule doesn’t fit the codebase.',
  'missing.linter': () =>
    'Add ESLint (flat config, eslint.config.js) as a dev dependency with the project’s package manager, with the recommended rules for the project’s languages and framework, and a "lint" script. Fix what it reports, or tune the config where a rule doesn’t fit the codebase.',
  'missing.dockerfile': () =>
    'Write a production Dockerfile (multi-stage, small runtime image, non-root user, the port the app listens on exposed, the start command) and a .dockerignore. Build it with docker build to confirm that it works, if Docker is available.',
  'missing.playwright': featuresDoc =>
    `Add @playwright/test as a dev dependency with the project’s package manager, a playwright.config.ts whose webServer starts the app, and smoke tests that open each screen in .vask/design/screens.json and walk the main flows in ${featuresDoc}. Install a browser with "npx playwright install chromium" and run the tests until they pass.`,
  'missing.typescript': () =>
    'Add typescript as a dev dependency with the project’s package manager and make "tsc --noEmit" pass.',
}

/**
 * Builds the request for one finding: what was found, then what to do about it, then how to
 * confirm it. The standing rules are not part of it; they are in FIX_PROTOCOL.
 */
export function fixPrompt(request: FindingToFix): string {
  const { project, finding, check, tool, command, featuresDoc, earlierReason } = request
  const { severity, title, file, line, snippet, fixHint } = finding
  // A finding without a rule gets an empty string, so that startsWith can be called on it and the
  // “Rule” line drops out further down.
  const rule = finding.rule ?? ''
  // "plovin.missing.tests" becomes "missing.tests", while a linter's "no-eval" gives null. Null is
  // what lets the “Rule” line through below: the application's own rule names are left out of the
  // prompt.
  const ownRule = rule.startsWith(OWN_RULE) ? rule.slice(OWN_RULE.length) : null
  // Object.hasOwn keeps a rule such as "plovin.constructor" from picking up a function that plain
  // objects inherit. An own rule without an entry here gets null, and with it the general
  // instruction.
  const assignment = ownRule && Object.hasOwn(ASSIGNMENTS, ownRule) ? ASSIGNMENTS[ownRule] : null
  // The path matters just to the Playwright assignment; the others ignore the argument. Without an
  // assignment the optional call gives undefined, and ?? moves on to the general instruction.
  const whatToDo =
    assignment?.(featuresDoc ?? '.vask/specs/PRODUCT.md') ??
    'Read the code around it, fix the cause, and check related places for the same problem.'
  // Conditional entries turn into false, null, undefined or an empty string when they have nothing
  // to say, and filter(Boolean) removes them before the join. The blank lines around the list of
  // facts therefore come from the explicit \n in the first entry and before whatToDo, not from
  // empty entries.
  return [
    `Fix this finding in “${project}”, reported by stage 07’s ${CHECKS[check].name} check (${tool}).\n`,
    `- Severity: ${severity}`,
    `- Finding: ${title}`,
    file && `- Where: ${placeOf({ file, line })}`,
    ownRule === null && rule && `- Rule: ${rule}`,
    snippet && `- Code / output:\n${codeBlock(snippet)}`,
    fixHint && `- Hint: ${fixHint}`,
    earlierReason &&
      `- An earlier fix didn’t get through, and its changes may be in the working tree. Mend what stopped it, too:\n${codeBlock(earlierReason)}`,
    `\n${whatToDo}`,
    command && `Confirm with the check’s own command when it’s quick: \`${command}\`.`,
  ]
    .filter(Boolean)
    .join('\n')
}
