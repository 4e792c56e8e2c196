/** Stands in the place of the button that starts a stage while this computer lacks something for it: what, and how to mend it. */
import { type Lack, lackText, mendLabel, mendOf } from '../../../../common/who-can'
import { InlineAlert } from '../../../ui/kit'
import styles from './notices.module.css'
import { WayOn } from './way-on'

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
              label={mendLabel(lack) ?? undefined}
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
