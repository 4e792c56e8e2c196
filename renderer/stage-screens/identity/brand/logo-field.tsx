/** A logo of the user’s own, from a file. */
import { Upload, X } from 'lucide-react'
import { useId, useState } from 'react'
import type { PickedLogo } from '../../../../main/stages/design/identity/records'
import { Button, cx, Icon } from '../../../ui/kit'
import type { LoadedStage03 } from '../use-stage03'
import styles from './brand.module.css'
import type { LogoEntry } from './kit'
import { LogoTile } from './logo-tile'

interface LogoFieldProps {
  /**
   * Only the picking is needed, so a caller can hand over anything that has `pickLogo`.
   */
  handle: Pick<LoadedStage03, 'pickLogo'>
  label: string
  hint: string
  /** Whether it is the logo for dark backgrounds. */
  dark?: boolean
  /**
   * Null shows the upload button. An entry shows its tile, its file name and the buttons to
   * replace or remove it.
   */
  value: LogoEntry | null
  onChange: (value: LogoEntry | null) => void
}

/** How the file is used. A picture that couldn’t be vectorized stands in the SVG as an image. */
function kindOf({ from, svg }: PickedLogo): string {
  // Asked first, so that a file that was an SVG already is called one even if it has an `<image>`
  // element within it.
  if (from === 'svg') return 'SVG'
  return svg.includes('<image ')
    ? 'Kept as a picture. In one color, its shape alone is left'
    : 'Vectorized to SVG'
}

export function LogoField({ handle, label, hint, dark = false, value, onChange }: LogoFieldProps) {
  // Ties the fieldset to the `div` that stands in for its legend, which gives the group its name.
  const id = useId()
  const [picking, setPicking] = useState(false)

  async function pick() {
    // Turns off Upload and Replace until the pick is over, so that neither can begin a second one
    // meanwhile.
    setPicking(true)
    const picked = await handle.pickLogo(dark)
    setPicking(false)
    // When nothing was picked, the present logo stays. Only the remove button passes null to
    // `onChange`.
    if (picked) onChange(picked)
  }

  return (
    <fieldset aria-labelledby={id} className={styles.group}>
      <div id={id} className={styles.legend}>
        {label}
      </div>
      {value ? (
        <div className={styles.logo}>
          <LogoTile logo={value.logo} dark={dark} alt="" />
          <div className={styles.file}>
            <span title={value.logo.fileName} className={styles.cut}>
              {value.logo.fileName}
            </span>
            <span className={styles.muted}>
              {kindOf(value.logo)}
              {' · '}
              <Button variant="link" disabled={picking} onClick={pick}>
                Replace
              </Button>
            </span>
          </div>
          <Button
            size="sm"
            variant="ghost"
            icon={X}
            aria-label={`Remove ${label.toLowerCase()}`}
            onClick={() => onChange(null)}
          />
        </div>
      ) : (
        <button
          type="button"
          disabled={picking}
          className={cx(styles.upload, picking && styles.reading)}
          onClick={pick}
        >
          <span className={styles.action}>
            <Icon icon={Upload} />
            {picking ? 'Reading…' : 'Upload'}
          </span>
          <span className={styles.hint}>{hint}</span>
        </button>
      )}
    </fieldset>
  )
}
