/** What a release has changed in production and couldn't put back: nothing on the page matters more. */
import { OctagonAlert } from 'lucide-react'
import type { Leftover } from '../../../main/stages/release/records'
import { counted } from '../../ui/format'
import { Icon } from '../../ui/kit'
import { CopyButton } from '../common'
import styles from './leftovers.module.css'

export const Leftovers = ({ leftovers }: { leftovers: readonly Leftover[] }) => (
  <div role="alert" data-tone="danger" className={styles.alert}>
    <Icon icon={OctagonAlert} size={18} className={styles.icon} />
    <div className={styles.words}>
      <h2 className={styles.title}>
        {counted(leftovers.length, 'thing')} in production couldn’t be put back yet
      </h2>
      <p>Plovin keeps trying while it is open. To put it right at once, do it by hand:</p>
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
