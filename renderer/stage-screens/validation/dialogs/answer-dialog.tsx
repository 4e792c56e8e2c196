/** Asks the user the question that the agent has stopped on. A draft of the answer is kept until it is sent. */
import { Reply } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { ValidationFixView } from '../../../../main/stages/validation/records'
import { useDraft } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Field, Textarea } from '../../../ui/kit'
import { Markdown } from '../../../ui/markdown'
import { ActionDialog, useStageAgent } from '../../common'
import type { LoadedStage09 } from '../use-stage09'
import styles from './dialogs.module.css'

interface AnswerDialogProps {
  handle: LoadedStage09
  /**
   * Can't be null here, so the caller must render the dialog only while a question is open.
   */
  question: NonNullable<ValidationFixView['question']>
  onClose: () => void
}

export function AnswerDialog({ handle, question, onClose }: AnswerDialogProps) {
  const { product } = useStageAgent()
  // The key contains the project, so a draft from one project never turns up in another. “Later”
  // can therefore close the dialog without losing the text.
  const [answer, setAnswer] = useDraft(`answer09:${handle.state.projectId}`, '')
  // Used both for the check and for sending, so an answer of nothing but spaces leaves the button
  // disabled. The draft itself keeps the spaces, as trimming it during typing would swallow the
  // one between two words.
  const trimmedAnswer = answer.trim()

  async function send() {
    const refusal = await handle.answerFix(trimmedAnswer)
    // The draft is cleared only once the answer has been accepted. After a refusal the text stays
    // in the field and can be sent again.
    if (!refusal) setAnswer('')
    return refusal
  }

  return (
    <ActionDialog
      title={question.title}
      subtitle="Fix automatically stopped on a decision only you can make."
      width={640}
      labels={['Send answer', 'Sending…']}
      icon={Reply}
      cancelLabel="Later"
      footerNote={`${product} goes on fixing with your answer, deploys to test and re-runs the validation.`}
      disabled={!trimmedAnswer}
      needsServices
      run={send}
      onClose={onClose}
    >
      <blockquote className={styles.question}>
        <Markdown variant="compact" source={question.text} />
      </blockquote>
      {question.message && (
        <details className={styles.found}>
          <summary>What {product} found</summary>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls */}
          <div tabIndex={0} className={styles.message}>
            <Markdown variant="compact" source={question.message} />
          </div>
        </details>
      )}
      <Field label="Your answer" hint={OS.shortcut('⌘↵')}>
        <Textarea
          autoFocus
          rows={4}
          maxLength={LONGEST.feedback}
          placeholder={`Tell ${product} what to do…`}
          value={answer}
          onChange={event => setAnswer(event.target.value)}
          onKeyDown={sendOnEnter}
        />
      </Field>
    </ActionDialog>
  )
}

/** Ctrl or ⌘ with Enter sends the answer. Enter alone begins a new line. */
function sendOnEnter(event: KeyboardEvent<HTMLTextAreaElement>) {
  // Any other key keeps its usual effect in the text field.
  if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
  // Stops the browser's own handling of the key, so the shortcut can't also alter the text.
  event.preventDefault()
  // `requestSubmit` goes through the form's submit event, as a click on its submit button does,
  // whereas `submit` would skip it. This relies on the field standing inside a form; without one,
  // nothing happens.
  event.currentTarget.form?.requestSubmit()
}
