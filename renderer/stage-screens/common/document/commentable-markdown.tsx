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
  /** Null: nothing of it is saved yet, so that it can only be read. */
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
  const general = visible.filter(thread => slugOf(thread) === null || !slugs.has(slugOf(thread)))

  const onDocument = (general.length > 0 || resolvedButton) && (
    <aside aria-label="Comments on the document" className={styles.rail}>
      <CommentThreads threads={general} {...commented} />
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
          threads={section.slug ? visible.filter(thread => slugOf(thread) === section.slug) : []}
          first={index === 0 && onDocument}
          {...commented}
        />
      ))}
    </div>
  )
}

interface SectionRowProps extends Commented {
  section: Section
  threads: Thread[]
  /** Stands before the section’s own comments. */
  first: ReactNode
}

function SectionRow({ section, threads, first, ...commented }: SectionRowProps) {
  const { artifact, comments } = commented
  const { slug, title, markdown } = section
  const text = useRef<HTMLDivElement>(null)
  /** Set while a comment is written; its quote may be missing. */
  const [composing, setComposing] = useState<{ quote: string | null } | null>(null)
  const open = threads.some(({ root }) => !root.resolved)
  const submit = async (words: string) => {
    const added = await comments.add({ text: words, anchor: { section: slug, quote: composing!.quote } })
    if (added) setComposing(null)
    return added
  }

  return (
    <div className={cx(styles.section, open && styles.open)}>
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

const LONGEST = 2000

/** The passage that the reader has selected, when it begins in this element. */
function selectionIn(element: Element | null): string | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || !element?.contains(selection.getRangeAt(0).startContainer)) {
    return null
  }
  return selection.toString().replace(/\s+/g, ' ').trim().slice(0, LONGEST) || null
}
