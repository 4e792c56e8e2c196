/** The colors, fonts and measures that the screens are drawn with. */
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { KVList, PaneSection } from '../../../ui/kit'
import { type StageAgent, useStageAgent } from '../../common'
import styles from './rail.module.css'

/** So many colors are shown, and so many components named. */
const MOST_COLORS = 6
const MOST_COMPONENTS = 4

export function Tokens({ view }: { view: Stage04View }) {
  const agent = useStageAgent()
  const { tokens, styleguide } = view
  // Missing tokens and an empty list of colors both come out as an empty array, and both lead to
  // the text of `noTokens`. Of 8 colors the first 6 are shown.
  const colors = tokens?.colors.slice(0, MOST_COLORS) ?? []
  // Doesn’t depend on the colors: components and breakpoints can have their rows below the text
  // that stands in for missing colors.
  const facts = factsOf(view)
  return (
    <PaneSection
      title="DESIGN.md tokens"
      aside={styleguide && `from styleguide.md v${styleguide.currentVersion}`}
    >
      {colors.length > 0 ? (
        <ul aria-label="Colors" className={styles.swatches}>
          {colors.map(({ role, hex }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: roles may be alike
            <li key={index} title={`${role} · ${hex}`}>
              <span className={styles.swatch} style={{ background: hex }} />
              <span className={styles.role}>{role}</span>
            </li>
          ))}
        </ul>
      ) : (
        <p className={styles.quiet}>{noTokens(view, agent)}</p>
      )}
      {facts.length > 0 && <KVList items={facts} className={styles.facts} />}
    </PaneSection>
  )
}

/** Said in the place of the colors while none are known. */
function noTokens({ mode, styleguide }: Stage04View, { name }: StageAgent): string {
  // Asked first, so an import is referred to DESIGN.md whether or not there is a styleguide.
  if (mode === 'import') return 'The tokens come from the imported design: see DESIGN.md.'
  return styleguide
    ? `styleguide.md names no tokens that can be read — ${name} takes them from its text.`
    : `No styleguide.md yet — ${name} derives the tokens from the SPEC.`
}

/** The rows below the colors. What isn’t known has none. */
function factsOf({ tokens, components, breakpoints }: Stage04View) {
  // The heading font comes first. Either may be absent, and when neither is known the row is left
  // out.
  const fonts = [tokens?.heading, tokens?.body].filter(font => !!font)
  // Compared with null so that zero is kept as a known measure, which a plain truth test would
  // drop. A spacing of 8 and a radius of 0 give “8 px · radius 0”.
  const measures = [
    tokens?.spacing != null && `${tokens.spacing} px`,
    tokens?.radius != null && `radius ${tokens.radius}`,
  ].filter(Boolean)
  // Only the names in the row are cut and lowercased; the tooltip has all of them as they are
  // written. Button, Card, Tabs, Dialog and Toast become “5 (button, card, tabs, dialog…)”.
  const componentNames = components.slice(0, MOST_COMPONENTS).map(name => name.toLowerCase())
  const ellipsis = components.length > MOST_COMPONENTS ? '…' : ''

  // Each entry is a row or false, and the filter at the end takes out the false ones. If none is
  // left, `Tokens` leaves out the whole list.
  return [
    fonts.length > 0 && {
      key: 'Fonts',
      value: (
        <span className={styles.fonts}>
          {fonts.map(({ family, weight }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: both may be the same
            <span key={index}>
              {family} {weight}
            </span>
          ))}
        </span>
      ),
    },
    measures.length > 0 && { key: 'Grid', value: measures.join(' · ') },
    components.length > 0 && {
      key: 'Components',
      value: (
        <span title={components.join(', ')}>
          {components.length} ({componentNames.join(', ')}
          {ellipsis})
        </span>
      ),
    },
    breakpoints.length > 0 && {
      key: 'Breakpoints',
      value: breakpoints.map(({ name, width }) => `${name} ${width}`).join(' · '),
    },
  ].filter(item => !!item)
}
