/** A stage’s document, read section by section, with what people have said of each beside it. */
import { MessageSquarePlus } from 'lucide-react'
import { type ReactNode, useMemo, useRef, useState } from 'react'
import {
  type ChangeRequest,
  CommentComposer,
  type CommentedArtifact,
  type Comments,
  CommentThreads,
  type Section,
  splitSections,
  type Thread,
  useThreads,
} from '../../../library/comments'
import { Button, cx } from '../../../ui/kit'
import { Markdown } from '../../../ui/markdown'
import { Refusal } from '../notices/refusal'
import styles from './commentable-markdown.module.css'

interface Commented {
  artifact: CommentedArtifact
  comments: Comments
  changeRequest: ChangeRequest | null
}

interface CommentableMarkdownProps extends Omit<Commented, 'artifact'> {
  /** Null: the document isn't saved yet, so it can be read and not commented. */
  artifact: CommentedArtifact | null
  source: string
}

export const CommentableMarkdown = ({ source, artifact, ...commented }: CommentableMarkdownProps) =>
  artifact ? <Sections source={source} artifact={artifact} {...commented} /> : <Markdown source={source} />

function Sections({ source, ...commented }: Commented & { source: string }) {
  const { comments } = commented
  const sections = useMemo(() => splitSections(source), [source])
  const { visible, resolvedButton } = useThreads(comments)
  const slugs = new Set(sections.map(({ slug }) => slug))
  const slugOf = ({ root }: Thread) => root.anchor?.section ?? null
  /** Those about the whole document, and those about a section that it no longer has. */
  const documentThreads = visible.filter(thread => slugOf(thread) === null || !slugs.has(slugOf(thread)))

  const documentComments = (documentThreads.length > 0 || resolvedButton) && (
    <aside aria-label="Comments on the document" className={styles.rail}>
      <CommentThreads threads={documentThreads} {...commented} />
      {resolvedButton}
    </aside>
  )

  return (
    <div className={styles.document}>
      <Refusal error={comments.error} onDismiss={comments.clearError} />
      {sections.map((section, index) => (
        <SectionRow
          key={section.slug ?? ''}
          section={section}
          // The text before the first heading has no slug, and no comments of its own.
          threads={section.slug ? visible.filter(thread => slugOf(thread) === section.slug) : []}
          first={index === 0 && documentComments}
          {...commented}
        />
      ))}
    </div>
  )
}

interface SectionRowProps extends Commented {
  section: Section
  threads: Thread[]
  /** Stands before the section’s own comments: for the first section, those on the whole document. */
  first: ReactNode
}

function SectionRow({ section, threads, first, ...commented }: SectionRowProps) {
  const { artifact, comments } = commented
  const { slug, title, markdown } = section
  const text = useRef<HTMLDivElement>(null)
  /** The comment that is being written, with the passage that it quotes, if any. Null while nobody writes one. */
  const [composing, setComposing] = useState<{ quote: string | null } | null>(null)
  const hasOpenThread = threads.some(({ root }) => !root.resolved)
  const submit = async (words: string) => {
    const added = await comments.add({ text: words, anchor: { section: slug, quote: composing!.quote } })
    if (added) setComposing(null)
    return added
  }

  return (
    <div className={cx(styles.section, hasOpenThread && styles.open)}>
      <div ref={text} id={slug ?? undefined} className={styles.text}>
        <Markdown source={markdown} />
      </div>
      {(first || threads.length > 0 || composing) && (
        <div className={styles.beside}>
          {first}
          {(threads.length > 0 || composing) && (
            <aside aria-label={`Comments on ${title ?? 'the document'}`} className={styles.rail}>
              <CommentThreads threads={threads} title={title} {...commented} />
              {composing && (
                <CommentComposer
                  label="Comment"
                  draftKey={`${artifact.id}:${slug}`}
                  quote={composing.quote}
                  busy={comments.busy === 'new'}
                  onSubmit={submit}
                  onCancel={() => setComposing(null)}
                />
              )}
            </aside>
          )}
        </div>
      )}
      {slug && comments.canComment && !composing && (
        <Button
          size="sm"
          icon={MessageSquarePlus}
          aria-label={`Comment on “${title}”`}
          title="Comment on this section (select a passage first to quote it)"
          className={styles.comment}
          // The press must leave the selection, which the comment quotes, as it is.
          onMouseDown={event => event.preventDefault()}
          onClick={() => setComposing({ quote: selectionIn(text.current) })}
        >
          Comment
        </Button>
      )}
    </div>
  )
}

/** A longer quote is cut. */
const MOST_CHARACTERS = 2000

/** The passage that the reader has selected, when it begins in this element. */
function selectionIn(element: Element | null): string | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || !element?.contains(selection.getRangeAt(0).startContainer)) {
    return null
  }
  return selection.toString().replace(/\s+/g, ' ').trim().slice(0, MOST_CHARACTERS) || null
}
