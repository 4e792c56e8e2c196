/** A picture with a few lines under it: a screen, a logo. What it shows is the content, so it has all the room. */
import { type ComponentProps, type ReactNode, useId, useState } from 'react'
import { cx } from '../cx'
import { Loading } from '../display/loading'
import styles from './picture-card.module.css'

interface PictureCardProps extends Omit<ComponentProps<'section'>, 'title'> {
  /** The picture's address. Null when there is no picture: `missing` stands in its place. */
  src: string | null
  /** What there is to see that the title doesn't tell. */
  alt?: string
  missing?: ReactNode
  /**
   * Width divided by height of the display that a screenshot is made for. The card shows as much of the picture as that display
   * would, from its top. Null: the picture fills the card. Undefined: a picture that is higher than wide is shown whole.
   */
  display?: number | null
  /** CSS aspect ratio of the frame, as "1 / 1", where all pictures have the same. */
  shape?: string
  /** Background color for a logo, which is shown whole with room around it. */
  ground?: string
  title: string
  /** At the end of the title's line. */
  sign?: ReactNode
  note?: ReactNode
  /** At the end of the note's line. */
  action?: ReactNode
  detail?: ReactNode
  picked?: boolean
  /** Frames the card, and colors the detail that says why. */
  tone?: 'warning' | 'danger'
  /** What is being done to the picture right now. */
  busy?: ReactNode
  /** Controls for the picture, on a `Plate`. They come with the pointer or the focus. */
  plate?: ReactNode
  onOpen?: () => void
  /** Names what opens it, in place of the title. */
  openLabel?: string
}

export function PictureCard({
  src,
  alt = '',
  missing,
  display,
  shape,
  ground,
  title,
  sign,
  note,
  action,
  detail,
  picked = false,
  tone,
  busy,
  plate,
  onOpen,
  openLabel = `Open ${title}`,
  className,
  ...rest
}: PictureCardProps) {
  const id = useId()
  const [isTall, setTall] = useState(false)
  const isWhole = Boolean(ground) || (display === undefined && isTall)

  const picture = src ? (
    <img
      src={src}
      alt={alt}
      loading="lazy"
      decoding="async"
      draggable={false}
      className={cx(
        styles.picture,
        isWhole && styles.whole,
        ground && styles.mark,
        Boolean(display) && styles.display,
      )}
      style={display ? { aspectRatio: display } : undefined}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => setTall(naturalHeight > naturalWidth)}
    />
  ) : (
    <span className={styles.missing}>{missing}</span>
  )

  return (
    <section
      aria-labelledby={id}
      aria-busy={busy ? true : undefined}
      data-tone={tone}
      className={cx(styles.card, picked && styles.picked, className)}
      {...rest}
    >
      <div className={styles.frame} style={{ background: ground, aspectRatio: shape }}>
        {onOpen ? (
          <button
            type="button"
            aria-label={openLabel}
            title={openLabel}
            className={styles.open}
            onClick={onOpen}
          >
            {picture}
          </button>
        ) : (
          picture
        )}
        {plate && <div className={styles.plates}>{plate}</div>}
        {busy && (
          <div className={styles.busy}>
            <Plate>
              <Loading className={styles.doing}>{busy}</Loading>
            </Plate>
          </div>
        )}
      </div>
      <div className={styles.words}>
        <div className={styles.line}>
          <h3 id={id} title={title} className={styles.title}>
            {title}
          </h3>
          {sign}
        </div>
        {(note || action) && (
          <div className={styles.line}>
            <p title={typeof note === 'string' ? note : undefined} className={styles.note}>
              {note}
            </p>
            {action}
          </div>
        )}
        {detail && (
          <p title={typeof detail === 'string' ? detail : undefined} className={styles.detail}>
            {detail}
          </p>
        )}
      </div>
    </section>
  )
}

/** A small dark ground, on which controls can be seen on any picture. */
export const Plate = ({
  align = 'left',
  className,
  ...rest
}: ComponentProps<'div'> & { align?: 'left' | 'right' }) => (
  <div className={cx(styles.plate, align === 'right' && styles.right, className)} {...rest} />
)
