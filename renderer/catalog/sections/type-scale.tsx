/** Every type role as it is drawn, with what the style engine made of it; and the radii and the shadows. */
import { useLayoutEffect, useRef, useState } from 'react'
import { cx } from '../../ui/kit'
import type from '../../ui/kit/type.module.css'
import { Spec } from '../layout'
import styles from './foundations.module.css'

/** The names of the type roles, each with a text as the application shows it in that role. */
const TYPE_SCALE = [
  ['display', 'Hello, team'],
  ['hero', '4h 32m'],
  ['page-title', 'Visual identity'],
  ['doc-title', 'PRODUCT.md'],
  ['empty-title', 'No projects yet'],
  ['editor-title', 'Standard MVP'],
  ['dialog-title', 'Deploy v1.4.2'],
  ['doc-heading', 'Audience'],
  ['card-heading', 'Premise / Need'],
  ['lead', 'Welcome back. Use your work account to continue.'],
  ['body', 'The next stage starts once you approve this one.'],
  ['small', 'Each phase ends with a review.'],
  ['card-title', 'Project'],
  ['caption', 'Ines Moreau · Halden Works'],
  ['table-head', 'Used in stages'],
  ['overline', 'WORKSPACE'],
  ['micro', 'edited 2 min ago'],
  ['stage-no', '07'],
  ['stat-xl', '14/48'],
  ['stat-md', '1.25M'],
  ['stat', '24'],
  ['mono', 'plovin/stage-07-testing'],
] as const

/** So many roles stand in the first column, and the others in the second. */
const FIRST_COLUMN = 13
/**
 * Each name serves twice: as the end of the custom property `--radius-…` that rounds the square,
 * and in the id and caption of its specimen. For `ctl` that gives `var(--radius-ctl)` and
 * `radius-ctl`. A name without such a property leaves its square with sharp corners.
 */
const RADII = ['bar', 'check', 'panel', 'ctl', 'dialog', 'window', 'pill']

/**
 * Cuts the 22 roles at `FIRST_COLUMN`: 13 from `display` to `card-title`, then 9 from `caption` to
 * `mono`. A column takes its first role's name as its React key, so a role may stand in the list
 * once.
 */
export function TypeScale() {
  return (
    <div className={styles.scale}>
      {[TYPE_SCALE.slice(0, FIRST_COLUMN), TYPE_SCALE.slice(FIRST_COLUMN)].map(roles => (
        <div key={roles[0]?.[0]}>
          {roles.map(([name, sample]) => (
            <TypeSample key={name} name={name} sample={sample} />
          ))}
        </div>
      ))}
      <div>
        <h3 className={styles.groupTitle}>Raios</h3>
        <div className={styles.radii}>
          {RADII.map(name => (
            <Spec key={name} id={`radius-${name}`} caption={name}>
              <div className={styles.square} style={{ borderRadius: `var(--radius-${name})` }} />
            </Spec>
          ))}
        </div>
        <h3 className={styles.groupTitle}>Sombras</h3>
        <div className={styles.shadows}>
          {['shadow-sm', 'shadow-lg'].map(name => (
            <Spec key={name} id={name} caption={name}>
              <div
                className={cx(styles.tile, name === 'shadow-lg' && styles.raised)}
                style={{ boxShadow: `var(--${name})` }}
              />
            </Spec>
          ))}
        </div>
        <p className={styles.remark}>
          As sombras do design são quase pretas e com pouca opacidade: no fundo escuro quase somem; aqui ficam
          sobre um painel claro para enxergá-las.
        </p>
      </div>
    </div>
  )
}

/**
 * Draws the sample in its role and then reads back what the browser computed for that same
 * element, so the line below it can't drift from the style sheet. The name is also the key of the
 * class in `type.module.css`.
 */
function TypeSample({ name, sample }: { name: string; sample: string }) {
  const text = useRef<HTMLDivElement>(null)
  // Empty during the first render, because there is no element to measure yet.
  const [specification, setSpecification] = useState('')
  // A layout effect runs before the browser paints, so the sample isn't seen without its
  // specification. With no dependencies it measures once per mount: a style that changes later
  // shows its old values until the component is mounted anew.
  useLayoutEffect(() => {
    if (text.current) setSpecification(specificationOf(getComputedStyle(text.current)))
  }, [])
  return (
    <div data-testid={`type-${name}`} className={styles.role}>
      <span className={styles.roleName}>{name}</span>
      <div className={styles.roleSample}>
        <div ref={text} className={cx(type[name], type.cut)}>
          {sample}
        </div>
        <div className={styles.computed}>{specification}</div>
      </div>
    </div>
  )
}

/** Such as “Inter 13px/400 · lh 20px”. */
function specificationOf({
  fontFamily,
  fontSize,
  fontWeight,
  lineHeight,
  letterSpacing,
}: CSSStyleDeclaration) {
  // The computed family is the whole fallback list. `"Inter Variable", sans-serif` becomes
  // `Inter`: first entry, quotes removed, then the suffix of the variable font.
  const family = fontFamily.split(',')[0]?.replace(/["']/g, '').replace(' Variable', '')
  // Spacing is told where the role sets one: `normal` adds nothing, while `-0.2px` adds ` · ls
  // -0.2px`.
  const spacing = letterSpacing === 'normal' ? '' : ` · ls ${letterSpacing}`
  return `${family} ${fontSize}/${fontWeight} · lh ${lineHeight}${spacing}`
}
