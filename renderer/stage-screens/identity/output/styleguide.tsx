/** The tokens of the logo on show, as they will look, and the files that come of them. */
import { Download, FileCode, FileText, Pencil } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import type {
  BrandColor,
  Deliverable,
  DesignTokens,
  Stage03View,
} from '../../../../main/stages/design/identity/records'
import { useLater } from '../../../ui/data'
import { kb } from '../../../ui/format'
import { Button, FileChip } from '../../../ui/kit'
import { PaneHead } from '../../common'
import { fontStack, useGoogleFonts } from '../google-fonts'
import type { LoadedStage03 } from '../use-stage03'
import styles from './styleguide.module.css'

/** So long is it said where the files were saved. */
const SAVED_MS = 6000
/** Has every letter, for a brand that has no text of its own yet. */
const PANGRAM = 'The quick brown fox jumps over the lazy dog.'

/** The direction whose tokens and files are shown: the selected one, or else the first. */
export const shownDirection = ({ directions, selected }: Pick<Stage03View, 'directions' | 'selected'>) =>
  directions.find(({ id }) => id === selected) ?? directions[0] ?? null

interface StyleguideProps {
  handle: LoadedStage03
  editable: boolean
  onEditTokens: () => void
  onOpenFile: (file: Deliverable) => void
}

export function Styleguide({ handle, editable, onEditTokens, onOpenFile }: StyleguideProps) {
  const { state } = handle
  const tokens = shownDirection(state)?.tokens
  useGoogleFonts(
    tokens
      ? [
          { family: tokens.headingFont, weight: tokens.headingWeight },
          { family: tokens.bodyFont, weight: tokens.bodyWeight },
        ]
      : [],
  )
  if (!tokens) return null

  const { brief } = state
  const samples = state.samples ?? { heading: brief.brandName, body: brief.category || PANGRAM }
  return (
    <section aria-label="Styleguide" className={styles.styleguide}>
      <PaneHead title="Styleguide">
        <code className={styles.caption}>styleguide.md{savedVersionText(state)}</code>
        <StyleguideActions handle={handle} editable={editable} onEditTokens={onEditTokens} />
      </PaneHead>
      <div className={styles.tokens}>
        <Palette colors={tokens.colors} />
        <Typography tokens={tokens} samples={samples} />
      </div>
      <div className={styles.files}>
        <span className={styles.label}>Deliverables</span>
        {state.deliverables.map(file => (
          <FileChip
            key={file.fileName}
            name={file.fileName}
            size={kb(file.bytes)}
            icon={file.fileName.endsWith('.svg') ? FileCode : FileText}
            title={`Preview ${file.fileName}`}
            className={styles.file}
            onClick={() => onOpenFile(file)}
          />
        ))}
      </div>
    </section>
  )
}

const Palette = ({ colors }: { colors: readonly BrandColor[] }) => (
  <div className={styles.part}>
    <h3 className={styles.label}>Color</h3>
    <ul style={{ '--columns': columnsFor(colors.length) } as CSSProperties} className={styles.colors}>
      {colors.map((color, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they may be alike
        <li key={index} className={styles.color}>
          <div title={color.hex} style={{ background: color.hex }} className={styles.swatch} />
          <span title={colorLabel(color)} className={styles.colorName}>
            {colorLabel(color)}
          </span>
          <code className={styles.hex}>{color.hex}</code>
        </li>
      ))}
    </ul>
  </div>
)

interface TypographyProps {
  tokens: DesignTokens
  /** Texts of the product, set in its typefaces. */
  samples: NonNullable<Stage03View['samples']>
}

function Typography({ tokens, samples }: TypographyProps) {
  const { headingFont, headingWeight, bodyFont, bodyWeight, spacing, radius } = tokens
  return (
    <div className={styles.part}>
      <h3 className={styles.label}>Typography</h3>
      <p
        title={samples.heading}
        style={{ fontFamily: fontStack(headingFont), fontWeight: headingWeight }}
        className={styles.heading}
      >
        {samples.heading}
      </p>
      <code className={styles.face}>
        {headingFont} {headingWeight} · headings
      </code>
      <p
        title={samples.body}
        style={{ fontFamily: fontStack(bodyFont), fontWeight: bodyWeight }}
        className={styles.body}
      >
        {samples.body}
      </p>
      <code className={styles.face}>
        {bodyFont} {bodyWeight} · body, {spacing} px spacing grid, {radius} px radius
      </code>
    </div>
  )
}

/** " · v2 · approved": the last saved version, and how it relates to what is on show. */
function savedVersionText({ artifacts, unsaved }: Stage03View): string {
  const saved = artifacts['styleguide.md']
  if (!saved) return ''
  const version = ` · v${saved.currentVersion}`
  if (unsaved) return `${version} + your changes`
  return saved.approval === 'approved' ? `${version} · approved` : version
}

/** Up to six colors stand in one line, more of them in two lines of the same length. */
const columnsFor = (colors: number) => (colors > 6 ? Math.ceil(colors / 2) : colors)

/** "Ocean · Primary". A color that is only called by its hex has no name of its own. */
export function colorLabel({ name, role, hex }: BrandColor): string {
  const ownName = name.toUpperCase() === hex.toUpperCase() ? '' : name
  return [ownName, role].filter(Boolean).join(' · ') || hex
}

function StyleguideActions({
  handle,
  editable,
  onEditTokens,
}: Pick<StyleguideProps, 'handle' | 'editable' | 'onEditTokens'>) {
  const [saving, setSaving] = useState(false)
  /** Where the files were just saved, for as long as that is said. */
  const [saved, setSaved] = useState<{ folder: string } | null>(null)
  useLater(saved, SAVED_MS, () => setSaved(null))

  async function download() {
    setSaving(true)
    const folder = await handle.download()
    setSaving(false)
    if (folder) setSaved({ folder })
  }

  return (
    <div className={styles.tools}>
      {saved && (
        <span role="status" title={saved.folder} className={styles.saved}>
          Saved to {saved.folder}
        </span>
      )}
      <Button
        size="sm"
        variant="ghost"
        icon={Pencil}
        disabled={!editable}
        title={editable && !handle.state.selected ? 'Select a logo direction to edit its tokens' : undefined}
        onClick={onEditTokens}
      >
        Edit tokens
      </Button>
      <Button size="sm" variant="ghost" icon={Download} loading={saving} onClick={download}>
        {saving ? 'Saving…' : 'Download all'}
      </Button>
    </div>
  )
}
