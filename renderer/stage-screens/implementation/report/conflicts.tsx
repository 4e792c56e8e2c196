/** The files that the phase and the base branch have both changed. */
import { TriangleAlert } from 'lucide-react'
import type { PullRequestReport } from '../../../../main/stages/build/pull-request/records'
import { counted, OS } from '../../../ui/format'
import { Icon, ListRow } from '../../../ui/kit'
import styles from './report.module.css'
import { Section } from './section'

export function Conflicts({ report: { mergeable, conflicts, base } }: { report: PullRequestReport }) {
  if (mergeable !== 'conflicts' && !conflicts.length) return null
  const title = `Conflicts with ${base}`
  if (!conflicts.length) {
    return (
      <Section title={title} meta="">
        <li className={styles.unlisted}>
          GitHub reports conflicts; the files show up once {OS.thisDevice} has the project’s checkout.
        </li>
      </Section>
    )
  }
  return (
    <Section title={title} meta={counted(conflicts.length, 'file')}>
      {conflicts.map(({ path, reason, lockfile, hunks }) => (
        <ListRow
          key={path}
          sign={<Icon icon={TriangleAlert} className={styles.conflict} />}
          name={
            <code title={path} className={styles.name}>
              {path}
            </code>
          }
          detail={reason || undefined}
          state={sizeOf(lockfile, hunks)}
        />
      ))}
    </Section>
  )
}

/** How much there is to resolve in a file. A lockfile isn’t resolved by hand: it is written anew. */
function sizeOf(isLockfile: boolean | undefined, hunks: number | null | undefined): string | undefined {
  if (isLockfile) return 'regenerate'
  return hunks ? counted(hunks, 'hunk') : undefined
}
