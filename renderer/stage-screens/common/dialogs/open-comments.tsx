/** Names what people have said of the stage’s documents and nobody has settled, before an approval passes over it. */
import type { Result } from '../../../../main/core/result'
import type { OpenComment } from '../../../../main/pipeline/records'
import { counted } from '../../../ui/format'
import { InlineAlert } from '../../../ui/kit'
import styles from './dialogs.module.css'

/** Whether it is certain that there are no open comments, so that an approval passes over nothing. */
export const isSettled = (comments: Result<OpenComment[]>) => comments.ok && !comments.data.length

export function OpenComments({ comments }: { comments: Result<OpenComment[]> }) {
  if (!comments.ok) {
    return (
      <InlineAlert tone="warning" title="Nobody knows whether there are open comments">
        {comments.error.message}
      </InlineAlert>
    )
  }
  if (isSettled(comments)) return null
  return (
    <InlineAlert tone="warning" title={`${counted(comments.data.length, 'open comment')}`}>
      <ul aria-label="Open comments" className={styles.comments}>
        {comments.data.map(({ id, author, fileName, text }) => (
          <li key={id}>
            {author} on {fileName}: “{text}”
          </li>
        ))}
      </ul>
    </InlineAlert>
  )
}
