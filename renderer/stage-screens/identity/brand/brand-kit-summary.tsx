/** What the user has given of their own brand, to be read only. */
import type { BrandFont } from '../../../../main/stages/design/identity/records'
import styles from './brand.module.css'
import { type KitDraft, kitInputOf } from './kit'
import { LogoTile } from './logo-tile'

/**
 * Shows a kit without any way to change it. Logos, fonts and notes come from the kit itself, while
 * `kitInputOf` decides whether there is anything to show and supplies the colors. These therefore
 * appear in the form a run would get them, without incomplete ones.
 */
export function BrandKitSummary({ kit }: { kit: KitDraft }) {
  const { logo, logoDark, headingFont, bodyFont, notes } = kit
  // A color kept as '0f7287' is listed as '#0F7287', and one kept as '#0F7' is left out.
  const input = kitInputOf(kit)
  // Past this line something was given, but any single part may still be missing, so each is
  // checked on its own.
  if (!input) return <p className={styles.muted}>Nothing uploaded: the whole identity was generated.</p>
  return (
    <div className={styles.summary}>
      {logo || logoDark ? (
        <div className={styles.logos}>
          {logo && <LogoTile logo={logo.logo} alt="Your logo" />}
          {logoDark && <LogoTile dark logo={logoDark.logo} alt="Your logo for dark backgrounds" />}
        </div>
      ) : (
        <p className={styles.muted}>No logo — generated as directions.</p>
      )}
      {input.colors.length > 0 && (
        <ul aria-label="Your colors" className={styles.chips}>
          {input.colors.map(({ hex, role }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they may be alike
            <li key={index} title={role || 'Role: auto'} className={styles.chip}>
              <span style={{ background: hex }} className={styles.dot} />
              {hex}
            </li>
          ))}
        </ul>
      )}
      <div>
        <Font label="Headings" font={headingFont} />
        <Font label="Body" font={bodyFont} />
      </div>
      {notes.trim() && (
        <p title={notes} className={styles.notes}>
          {notes}
        </p>
      )}
    </div>
  )
}

/**
 * Inter in bold reads “Headings: Inter 700”; a null font reads “Suggested”.
 */
const Font = ({ label, font }: { label: string; font: BrandFont | null }) => (
  <p>
    <span className={styles.muted}>{label}: </span>
    {font ? `${font.family} ${font.weight}` : 'Suggested'}
  </p>
)
