/** Which check is on show: the one that was picked, else the one that needs a look. */
import type { CheckKey, CheckView, Stage07View } from '../../../main/stages/checks/records'

interface Looked {
  /** The user’s choice. */
  picked: CheckKey | null
  /** On show until now. */
  last: CheckKey | null
}

export function checkToShow(
  { checks, working }: Pick<Stage07View, 'checks' | 'working'>,
  { picked, last }: Looked,
): CheckView | null {
  const named = (key: CheckKey | null | undefined) => checks.find(check => check.key === key)
  return (
    named(picked) ??
    checks.find(({ open }) => open > 0) ??
    named(working?.check) ??
    checks.find(({ status }) => status === 'running') ??
    named(last) ??
    checks[0] ??
    null
  )
}
