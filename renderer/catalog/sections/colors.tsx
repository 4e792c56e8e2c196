/** Every color token with the value that the running styles give it. */
import { useEffect, useState } from 'react'
import styles from './foundations.module.css'

/** `numbered('phase', 2)` is phase-1 and phase-2. */
const numbered = (name: string, count: number) => Array.from({ length: count }, (_, i) => `${name}-${i + 1}`)

/**
 * Names stand without the --color- prefix, which the swatch puts on. The maps add sidebar- and
 * term-, so that a name such as border can occur in three groups and still give different
 * variables and test ids. A new token must be entered here by hand to be shown.
 */
const COLOR_GROUPS = [
  {
    title: 'Superfícies e texto',
    colors: [
      'bg',
      'surface',
      'surface-2',
      'inverse',
      'text',
      'text-2',
      'text-muted',
      'text-inverse',
      'border',
      'border-strong',
    ],
  },
  {
    title: 'Acento e semântica',
    colors: [
      'accent',
      'accent-soft',
      'accent-text',
      'success',
      'success-soft',
      'warning',
      'warning-soft',
      'danger',
      'danger-soft',
      'overlay',
    ],
  },
  {
    title: 'Sidebar',
    colors: ['bg', 'surface', 'border', 'text', 'text-2', 'muted', 'active'].map(name => `sidebar-${name}`),
  },
  {
    title: 'Terminal',
    colors: [
      'text',
      'strong',
      'title',
      'muted',
      'time',
      'tab',
      'success',
      'info',
      'info-soft',
      'warn',
      'error',
      'border',
      'surface',
      'surface-2',
      'surface-3',
      'shade',
    ].map(name => `term-${name}`),
  },
  { title: 'Avatares e fases', colors: [...numbered('avatar', 5), ...numbered('phase', 8)] },
]

export function Colors() {
  // Titles and names serve as React keys, so titles must differ from each other, and names within
  // their group.
  return (
    <div className={styles.groups}>
      {COLOR_GROUPS.map(({ title, colors }) => (
        <div key={title}>
          <h3 className={styles.groupTitle}>{title}</h3>
          <div className={styles.swatches}>
            {colors.map(name => (
              <Swatch key={name} name={name} />
            ))}
          </div>
        </div>
      ))}
    </div>
  )
}

function Swatch({ name }: { name: string }) {
  // For term-text this reads --color-term-text, the same variable that paints the bar. The bar
  // refers to it by var(), so the browser resolves it there, while the text below shows the value
  // read by script.
  const value = useCssVar(`--color-${name}`)
  return (
    <div data-testid={`token-${name}`} className={styles.swatch}>
      <div className={styles.bar} style={{ background: `var(--color-${name})` }} />
      <div title={name} className={styles.name}>
        {name}
      </div>
      <div title={value} className={styles.value}>
        {value}
      </div>
    </div>
  )
}

/** The computed value of a style variable, read once it is on the page. */
function useCssVar(name: string) {
  // Empty for the first render, since nothing has been read yet.
  const [value, setValue] = useState('')
  // The effect runs after React has put the swatch on the page and again when the name changes;
  // setting the value brings a second render with the text.
  useEffect(() => {
    // Read from the root element, so a value overridden further down doesn't show. An undefined
    // variable gives an empty string, and trimming drops any space kept from the declaration.
    setValue(getComputedStyle(document.documentElement).getPropertyValue(name).trim())
  }, [name])
  return value
}
