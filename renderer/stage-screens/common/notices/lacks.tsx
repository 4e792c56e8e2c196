/** Stands in the place of the button that starts a stage while this computer lacks something for it: what, and how to mend it. */
import { type Lack, lackText, mendOf } from '../../../../common/who-can'
import { toolName } from '../../../ui/format'
import { InlineAlert } from '../../../ui/kit'
import styles from './notices.module.css'
import { WayOn } from './way-on'

const MEND_LABELS: Partial<Record<Lack['why'], (name: string) => string>> = {
  not_connected: name => `Connect ${name}`,
  not_installed: name => `Set up ${name}`,
  signed_out: name => `Sign in to ${name}`,
  no_images: name => `Connect ${name}`,
}

interface LacksProps {
  lacks: readonly Lack[]
  /** Called when the last thing that was missing has been mended here. */
  onMended?: () => void
}

export const Lacks = ({ lacks, onMended }: LacksProps) =>
  lacks.length > 0 && (
    <section aria-label="Missing for this stage" className={styles.lacks}>
      {lacks.map((lack, index) => (
        <InlineAlert
          key={lack.toolId}
          tone="warning"
          actions={
            <WayOn
              way={mendOf(lack)}
              label={MEND_LABELS[lack.why]?.(toolName(lack.toolId))}
              variant={index === 0 ? 'primary' : 'secondary'}
              onMended={lacks.length === 1 ? onMended : undefined}
            />
          }
        >
          {lackText(lack)}
        </InlineAlert>
      ))}
    </section>
  )
