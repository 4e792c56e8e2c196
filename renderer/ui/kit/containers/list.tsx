/**
 * A list of steps, checks, tasks or plans: one line each, with everything of one kind under each other. Where the list
 * is narrow, what explains a line goes under its name.
 */
import type { ComponentProps, ReactNode } from 'react'
import { cx } from '../cx'
import styles from './list.module.css'

interface ListProps extends ComponentProps<'ul'> {
  /** Room between the list's edges and its lines' content, for a list that reaches from edge to edge. */
  inset?: number
  /** A fixed width for the names, so that lists under each other share it. By itself it follows the longest name. */
  nameWidth?: number
}

export function List({ inset = 0, nameWidth, className, style, ...rest }: ListProps) {
  const sizes = { '--inset': `${inset}px`, ...(nameWidth && { '--name-width': `${nameWidth}px` }) }
  return (
    <div className={cx(styles.frame, className)} style={{ ...sizes, ...style }}>
      <ul className={styles.list} {...rest} />
    </div>
  )
}

type Tone = 'accent' | 'success' | 'warning' | 'danger'

export interface ListRowProps extends Omit<ComponentProps<'li'>, 'onClick'> {
  /** A box to pick the line with. */
  pick?: ReactNode
  /** How it stands, usually a `Sign`. */
  sign?: ReactNode
  /** The row's place in an order. */
  number?: number
  name: ReactNode
  detail?: ReactNode
  detailTone?: Tone
  tool?: ReactNode
  /** Small buttons of the line's own. */
  actions?: ReactNode
  time?: ReactNode
  /** A word or a pill in place of a time. */
  state?: ReactNode
  stateTone?: Tone
  /** Tints the line: what needs a person, or runs. */
  tone?: Tone
  /** The details of this line are on show. */
  selected?: boolean
  /** Greyed out, as a step whose turn hasn't come yet. */
  muted?: boolean
  /** The name is a sentence: it goes on in the next line, and nothing of it is cut. */
  wrapsName?: boolean
  /** Makes the name a button, and the whole line its area. */
  onClick?: () => void
  /** Whether a press has opened what lies under the line. */
  expanded?: boolean
  /** Details under the line, on the same background. */
  children?: ReactNode
}

export function ListRow({
  pick,
  sign,
  number,
  name,
  detail,
  detailTone,
  tool,
  actions,
  time,
  state,
  stateTone,
  tone,
  selected = false,
  muted = false,
  wrapsName = false,
  onClick,
  expanded,
  className,
  children,
  ...rest
}: ListRowProps) {
  const hasExplanation = detail != null || tool != null
  const hasEnd = actions != null || time != null || state != null
  const isOpened = children != null && children !== false
  const Name = onClick ? 'button' : 'span'

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a press beside the name only does what the name's button does
    <li
      data-tone={selected ? 'accent' : tone}
      className={cx(
        styles.row,
        hasExplanation && styles.explained,
        isOpened && styles.opened,
        selected && styles.selected,
        muted && styles.muted,
        wrapsName && styles.whole,
        onClick && styles.pressable,
        className,
      )}
      onClick={event => {
        if (!(event.target as Element).closest(`button, a, input, label, .${styles.under}`)) onClick?.()
      }}
      {...rest}
    >
      <span className={styles.ground} />
      {pick != null && <span className={styles.pick}>{pick}</span>}
      {(sign != null || number !== undefined) && (
        <span className={styles.sign}>{sign ?? <PlaceNumber>{number}</PlaceNumber>}</span>
      )}
      <Name
        title={typeof name === 'string' ? name : undefined}
        className={styles.name}
        {...(onClick && {
          type: 'button',
          'aria-current': selected || undefined,
          'aria-expanded': expanded,
          onClick: () => onClick(),
        })}
      >
        {sign != null && number !== undefined && <PlaceNumber>{number}. </PlaceNumber>}
        {name}
      </Name>
      {hasExplanation && (
        <span className={styles.explanation}>
          <span
            data-tone={detailTone}
            title={typeof detail === 'string' ? detail : undefined}
            className={styles.detail}
          >
            {detail}
          </span>
          {tool != null && <span className={cx(styles.tool, !hasEnd && styles.toEnd)}>{tool}</span>}
        </span>
      )}
      {actions != null && <span className={styles.actions}>{actions}</span>}
      {time != null && <span className={cx(styles.end, styles.time)}>{time}</span>}
      {state != null && (
        <span data-tone={stateTone} className={styles.end}>
          {state}
        </span>
      )}
      {isOpened && <div className={cx(styles.under, pick != null && styles.underSign)}>{children}</div>}
    </li>
  )
}

const PlaceNumber = ({ children }: { children: ReactNode }) => (
  <span className={styles.number}>{children}</span>
)
