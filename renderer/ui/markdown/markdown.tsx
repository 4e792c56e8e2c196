/**
 * Markdown that agents and people wrote: whole documents, or messages with smaller headings and gaps. Nothing in it can
 * act on the application, or tell anybody what it says: HTML stays text, links open outside, and pictures are links.
 */
import { type ComponentProps, createContext, memo, useContext, useId } from 'react'
import ReactMarkdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cx } from '../kit/cx'
import styles from './markdown.module.css'

type Drawn<Tag extends 'a' | 'img' | 'p' | 'table'> = ComponentProps<Tag> & { node?: unknown }

function Link({ node, href, ...link }: Drawn<'a'>) {
  // A footnote, and its way back. As an address it would change the screen.
  if (href?.startsWith('#')) {
    const jump = () => document.getElementById(href.slice(1))?.scrollIntoView({ block: 'center' })
    return (
      <a
        {...link}
        href={href}
        onClick={event => {
          event.preventDefault()
          jump()
        }}
      />
    )
  }
  return <a {...link} href={href} target="_blank" rel="noreferrer" />
}

const ScrollingTable = ({ node, ...table }: Drawn<'table'>) => (
  <div className={styles.table}>
    <table {...table} />
  </div>
)

const Lead = ({ node, className, ...text }: Drawn<'p'>) => (
  <p {...text} className={cx(styles.lead, className)} />
)

/** Drawn, it would be fetched at once, and with its address go whatever the writer has put into that. */
function PictureLink({ src = '', alt }: Drawn<'img'>) {
  const words = alt || 'Picture'
  // What lies beside the document has no address here.
  return useContext(WithinLink) || !/^https?:/i.test(src) ? (
    words
  ) : (
    <a href={src} target="_blank" rel="noreferrer">
      {words}
    </a>
  )
}

const WithinLink = createContext(false)

const AroundPicture = (link: Drawn<'a'>) => (
  <WithinLink value>
    <Link {...link} />
  </WithinLink>
)

const documentElements: Components = { a: AroundPicture, img: PictureLink, table: ScrollingTable }
const compactElements: Components = { ...documentElements, h1: Lead, h2: Lead, h3: Lead }

interface MarkdownProps {
  source: string
  variant?: 'document' | 'compact'
  className?: string
}

export const Markdown = memo(function Markdown({ source, variant = 'document', className }: MarkdownProps) {
  const compact = variant === 'compact'
  // Footnotes are numbered in every text anew.
  const prefix = useId()
  return (
    <div className={cx(styles.markdown, compact ? styles.compact : styles.document, className)}>
      <ReactMarkdown
        remarkPlugins={[remarkGfm]}
        remarkRehypeOptions={{ clobberPrefix: prefix }}
        components={compact ? compactElements : documentElements}
      >
        {source}
      </ReactMarkdown>
    </div>
  )
})
