/** The alert about what a release has changed in production and couldn’t put back. Nothing on the page matters more. */
import { OctagonAlert } from 'lucide-react'
import type { Leftover } from '../../../main/stages/release/records'
import { counted } from '../../ui/format'
import { Icon } from '../../ui/kit'
import { CopyButton } from '../common'
import styles from './leftovers.module.css'

interface LeftoversProps {
  leftovers: readonly Leftover[]
  /** The release was interrupted, and nobody has tried to undo its changes yet. */
  isUntried: boolean
}

export const Leftovers = ({ leftovers, isUntried }: LeftoversProps) => (
  <div role="alert" data-tone="danger" className={styles.alert}>
    <Icon icon={OctagonAlert} size={18} className={styles.icon} />
    <div className={styles.words}>
      <h2 className={styles.title}>
        {isUntried
          ? 'Production may be half-way between two versions'
          : `${counted(leftovers.length, 'thing')} in production couldn’t be put back yet`}
      </h2>
      <p>
        {isUntried
          ? 'The release was cut off after these changes. If the buttons above don’t help, undo them by hand:'
          : 'Plovin keeps trying while it is open. To put it right at once, do it by hand:'}
      </p>
      <ul className={styles.list}>
        {leftovers.map(({ text, byHand, command }) => (
          <li key={text}>
            <strong>{text}</strong> {byHand}
            {command && (
              <div className={styles.command}>
                <code>{command}</code>
                <CopyButton text={command} />
              </div>
            )}
          </li>
        ))}
      </ul>
    </div>
  </div>
)
