/** In the place of a stage’s start while nobody here can do its work: what is missing, and the click that mends it. */
import { type Lack, lackText, mendOf } from '../../../../common/who-can'
import { toolName } from '../../../ui/format'
import { InlineAlert } from '../../../ui/kit'
import styles from './notices.module.css'
import { WayOn } from './way-on'

const MEND: Partial<Record<Lack['why'], (name: string) => string>> = {
  not_connected: name => `Connect ${name}`,
  not_installed: name => `Set up ${name}`,
  signed_out: name => `Sign in to ${name}`,
  no_images: name => `Connect ${name}`,
}

interface LacksProps {
  lacks: readonly Lack[]
  /** Nothing else is missing now. */
  onMended?: () => void
}

export const Lacks = ({ lacks, onMended }: LacksProps) =>
  lacks.length > 0 && (
    <section aria-label="Missing for this stage" className={styles.lacks}>
      {lacks.map((lack, at) => (
        <InlineAlert
          key={lack.toolId}
          tone="warning"
          actions={
            <WayOn
              way={mendOf(lack)}
              label={MEND[lack.why]?.(toolName(lack.toolId))}
              variant={at === 0 ? 'primary' : 'secondary'}
              onMended={lacks.length === 1 ? onMended : undefined}
            />
          }
        >
          {lackText(lack)}
        </InlineAlert>
      ))}
    </section>
  )
