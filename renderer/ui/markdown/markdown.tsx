/**
 * Markdown that agents and people wrote: whole documents, or messages with smaller headings and gaps. Nothing in it can
 * act on the application, or tell anybody what it says: HTML stays text, links open outside, and pictures are links.
 */
import { type ComponentProps, createContext, memo, useContext, useId } from 'react'
import ReactMarkdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cx } from '../kit/cx'
import styles from './markdown.module.css'

/** What ReactMarkdown gives a component that draws this tag. `node` is the parsed source, which isn't an attribute. */
type Drawn<Tag extends 'a' | 'img' | 'p' | 'table'> = ComponentProps<Tag> & { node?: unknown }

function Link({ node, href, ...link }: Drawn<'a'>) {
  // A link to a footnote, or back from it. The application's own screens have addresses with "#", too, so it mustn't be followed.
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

/** A picture is only a link: drawn, it would be fetched at once, and its address may tell the writer's server something. */
function PictureLink({ src = '', alt }: Drawn<'img'>) {
  const words = alt || 'Picture'
  const isInLink = useContext(WithinLink)
  // A picture that lies beside the document, as "images/logo.png", can't be opened from here.
  if (isInLink || !/^https?:/i.test(src)) return words
  return (
    <a href={src} target="_blank" rel="noreferrer">
      {words}
    </a>
  )
}

/** Whether what is drawn stands in a link: that can't contain another one. */
const WithinLink = createContext(false)

const LinkAroundPicture = (link: Drawn<'a'>) => (
  <WithinLink value>
    <Link {...link} />
  </WithinLink>
)

const documentElements: Components = { a: LinkAroundPicture, img: PictureLink, table: ScrollingTable }
const compactElements: Components = { ...documentElements, h1: Lead, h2: Lead, h3: Lead }

interface MarkdownProps {
  source: string
  variant?: 'document' | 'compact'
  className?: string
}

export const Markdown = memo(function Markdown({ source, variant = 'document', className }: MarkdownProps) {
  const compact = variant === 'compact'
  // Footnotes have the same numbers in every text, so their ids need something of the text's own.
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
