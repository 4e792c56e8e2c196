// The checks of the testing stage, as people and later stages know them.

export const CHECKS = {
  lint: { name: 'Lint', what: 'The repository’s linter and its config' },
  typecheck: { name: 'Typecheck', what: 'tsc on every tsconfig project' },
  unit: { name: 'Unit tests', what: 'The unit tests, each failure a finding' },
  build: { name: 'Build & run', what: 'Builds the image and checks the container answers' },
  semgrep: { name: 'Semgrep', what: 'Security and correctness rules (p/default or yours)' },
  sonarqube: { name: 'SonarQube', what: 'Quality gate, issues and security hotspots' },
  playwright: { name: 'Playwright', what: 'The UI tests in playwright.config' },
  /** Without a fixed description: it names the agent that reviews, and the documents that the code is compared with. */
  llm_review: { name: 'LLM review' },
} as const

export type CheckKey = keyof typeof CHECKS

/** Records of older versions name some of them otherwise. */
const OTHER_NAMES: readonly [RegExp, CheckKey][] = [
  [/^unit test$/i, 'unit'],
  [/^build/i, 'build'],
]

/** A name that no check has is a reviewer's. */
export function checkKeyOf(name: string): CheckKey {
  const trimmed = name.trim()
  const keys = Object.keys(CHECKS) as CheckKey[]
  return (
    keys.find(key => CHECKS[key].name.toLowerCase() === trimmed.toLowerCase()) ??
    OTHER_NAMES.find(([pattern]) => pattern.test(trimmed))?.[1] ??
    'llm_review'
  )
}
