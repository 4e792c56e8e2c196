/** One choice of a radio group, told on a card of its own. */
import { type ComponentProps, type ReactNode, useId } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './choice.module.css'

/**
 * The native title is a string and a tooltip; here it is the visible heading, so the inherited
 * type has to go.
 */
interface RadioCardProps extends Omit<ComponentProps<'input'>, 'title'> {
  title: ReactNode
  description?: ReactNode
  icon?: KitIcon
  marker?: 'fill' | 'circle'
}

/**
 * A radio ignores readOnly in HTML, so it is turned into disabled on the input, but only disabled
 * itself gives the card its disabled look. The label wraps all the text, so the input is named by
 * the title's id alone and the description is tied to it separately; otherwise both would be read
 * as the name.
 */
export function RadioCard({
  title,
  description,
  icon,
  marker = 'fill',
  readOnly,
  disabled,
  className,
  ...radio
}: RadioCardProps) {
  const id = useId()
  return (
    <label className={cx(styles.card, disabled && styles.disabled, className)}>
      <input
        aria-labelledby={`${id}-title`}
        aria-describedby={description ? `${id}-description` : undefined}
        {...radio}
        type="radio"
        disabled={disabled || readOnly}
        className={cx(styles.radio, marker === 'circle' && styles.circle)}
      />
      {icon && <Icon icon={icon} className={styles.cardIcon} />}
      <span className={styles.text}>
        <span id={`${id}-title`} className={styles.title}>
          {title}
        </span>
        {description && (
          <span id={`${id}-description`} className={styles.description}>
            {description}
          </span>
        )}
      </span>
    </label>
  )
}
