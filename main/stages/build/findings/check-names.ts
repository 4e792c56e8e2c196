// The checks of the testing stage, as people and later stages know them.

export const CHECK_NAME = {
  lint: 'Lint',
  typecheck: 'Typecheck',
  unit: 'Unit tests',
  build: 'Build & run',
  semgrep: 'Semgrep',
  sonarqube: 'SonarQube',
  playwright: 'Playwright',
  llm_review: 'LLM review',
} as const

export type CheckKey = keyof typeof CHECK_NAME

/** Records of older versions name some of them otherwise. */
const OTHER_NAMES: readonly [RegExp, CheckKey][] = [
  [/^unit test$/i, 'unit'],
  [/^build/i, 'build'],
]

/** A name that no check has is a reviewer's. */
export function checkKeyOf(name: string): CheckKey {
  const wanted = name.trim()
  const keys = Object.keys(CHECK_NAME) as CheckKey[]
  return (
    keys.find(key => CHECK_NAME[key].toLowerCase() === wanted.toLowerCase()) ??
    OTHER_NAMES.find(([pattern]) => pattern.test(wanted))?.[1] ??
    'llm_review'
  )
}
