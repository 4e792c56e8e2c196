/**
 * The design catalog: every component of the kit in its variants and states, beside the tokens as the running styles
 * have them. For development, and a fixed page for automated checks, which find the samples by their test ids.
 */
import { useLayoutEffect, useRef } from 'react'
import { MemoryRouter } from 'react-router'
import { Titlebar } from '../ui/kit'
import styles from './catalog.module.css'
import { CatalogLink, Section } from './layout'
import { CATALOG_HASH, catalogSection, useHash } from './route'
import { SECTIONS } from './sections'

export function CatalogScreen() {
  const selected = catalogSection(useHash())
  const visible = SECTIONS.filter(({ id }) => selected === null || selected === id)
  const main = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another selection starts from its top
  useLayoutEffect(() => {
    if (main.current) main.current.scrollTop = 0
  }, [selected])

  return (
    <MemoryRouter initialEntries={['/pipeline']}>
      <div data-testid="catalog" data-section={selected ?? 'all'} className={styles.catalog}>
        <Titlebar />
        <div className={styles.panes}>
          <nav aria-label="Catálogo" className={styles.nav}>
            <p className={styles.overline}>DESIGN SYSTEM</p>
            <CatalogLink href={CATALOG_HASH} active={selected === null} label="Tudo" />
            {SECTIONS.map(({ id, title }) => (
              <CatalogLink key={id} href={`${CATALOG_HASH}/${id}`} active={id === selected} label={title} />
            ))}
          </nav>
          <main ref={main} className={styles.main}>
            {visible.length === 0 && <p>Seção desconhecida: {selected}</p>}
            {visible.map(({ id, title, note, Body }) => (
              <Section key={id} id={id} title={title} note={note}>
                <Body alone={id === selected} />
              </Section>
            ))}
          </main>
        </div>
      </div>
    </MemoryRouter>
  )
}
