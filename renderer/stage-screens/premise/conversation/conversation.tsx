/** The conversation between the user and the stage’s agent, with the questions that wait and the field to answer in. */
import { ArrowDown } from 'lucide-react'
import { type RefObject, useMemo, useState } from 'react'
import type { Stage01Phase, Stage01View } from '../../../../main/stages/definition/premise/records'
import { apiCacheKey, useDraft } from '../../../ui/data'
import { Button, cx } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import { FAILURE_TITLE, Pane, PaneHead, StepFailure, useStageAgent, WorkingLine } from '../../common'
import { QuestionCard } from '../questions/question-card'
import type { LoadedStage01 } from '../use-stage01'
import { StartCard } from './beginning'
import { Composer, messageKey } from './composer'
import styles from './conversation.module.css'
import { Entry, QuestionsEntry } from './entries'
import { useFollowEnd } from './follow-end'
import { composerHint, pairQuestions, pendingQuestions, TRAIL, withoutRepeatedErrors } from './items'

/**
 * How many lines the field has. Answers to several questions need room, unless they are given on the card or the agent
 * is at work already.
 */
function rowsFor({ phase, working }: Stage01View, isCardOpen: boolean) {
  if (phase !== 'answering' && phase !== 'spec_questions') return isCardOpen ? 1 : 2
  return isCardOpen || working ? 1 : 4
}

interface ConversationProps {
  handle: LoadedStage01
  composer: RefObject<HTMLTextAreaElement | null>
  onSelectDoc: (fileName: string) => void
}

export function Conversation({ handle, composer, onSelectDoc }: ConversationProps) {
  const { state, pending, busy } = handle
  const { phase, working, conversation, error, missingRepository, projectId } = state
  const { canRun } = useStageAccess()
  const agent = useStageAgent()

  // A colleague may approve the document while the user writes. The words are kept for the next request for changes.
  const [unsent] = useDraft(messageKey(projectId), '')

  const allItems = useMemo(() => pairQuestions(conversation), [conversation])
  const openQuestions = useMemo(() => pendingQuestions(allItems), [allItems])
  const items = withoutRepeatedErrors(allItems, working || missingRepository ? null : error)
  const end = useFollowEnd(items.length)

  // Null while nobody takes an answer: the agent’s last questions stay open when the SPEC is approved without them.
  const hint = canRun ? composerHint(phase, agent.name) : null
  const canAnswer = openQuestions !== null && hint !== null && !working

  // Questions are known by their text, since the entry that holds them gets another id once it is saved.
  const questionsKey =
    openQuestions?.entry.kind === 'assistant' ? apiCacheKey(openQuestions.entry.text) : null
  /** The key of the questions whose card the user has closed. */
  const [dismissedKey, setDismissedKey] = useState<string | null>(null)
  const isCardOpen = canAnswer && dismissedKey !== questionsKey

  function placeholderText(): string | null {
    if (isCardOpen) return 'Or answer in your own words…'
    return canAnswer ? `Answer ${agent.name}’s questions in your own words…` : hint
  }
  const placeholder = placeholderText()

  return (
    <Pane aria-label="Conversation">
      <PaneHead title="Conversation">
        <Trail phase={phase} />
      </PaneHead>
      <div className={styles.frame}>
        <div
          ref={end.scroller}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached with the keyboard
          tabIndex={0}
          role="log"
          aria-label="Messages"
          aria-live={end.following ? 'polite' : 'off'}
          className={styles.list}
          onScroll={end.onScroll}
        >
          <div ref={end.content} className={styles.content}>
            {items.slice(end.firstDrawn).map((item, offset) => {
              // The key is the entry’s place. Its id changes once it is saved, and it would be drawn anew then.
              const key = end.firstDrawn + offset
              if (!item.questions) return <Entry key={key} entry={item.entry} onSelectDoc={onSelectDoc} />
              const isOpen = item === openQuestions
              return (
                <QuestionsEntry
                  key={key}
                  item={item}
                  card={
                    isOpen &&
                    isCardOpen && (
                      <QuestionCard
                        key={questionsKey}
                        questions={item.questions}
                        draftKey={`${projectId}:${questionsKey}`}
                        sending={pending}
                        onSubmit={handle.answer}
                        onDismiss={() => {
                          setDismissedKey(questionsKey)
                          composer.current?.focus()
                        }}
                      />
                    )
                  }
                  reopen={isOpen && canAnswer && !isCardOpen ? () => setDismissedKey(null) : null}
                />
              )
            })}
            <CurrentStep handle={handle} />
          </div>
        </div>
        {!end.following && (
          <Button size="sm" icon={ArrowDown} className={styles.latest} onClick={end.toEnd}>
            Latest
          </Button>
        )}
      </div>
      {(placeholder || unsent.trim()) && (
        <Composer
          field={composer}
          draftKey={messageKey(projectId)}
          placeholder={placeholder}
          rows={rowsFor(state, isCardOpen)}
          busy={busy}
          pending={pending}
          onSend={phase === 'spec_review' ? handle.requestChanges : handle.reply}
        />
      )}
    </Pane>
  )
}

/** The way from the premise to the SPEC, with the step marked that the stage is at. */
const Trail = ({ phase }: { phase: Stage01Phase }) => (
  <div className={styles.trail}>
    {TRAIL.map(({ label, phases }, index) => (
      <span key={label} className={cx(phases.includes(phase) && styles.now)}>
        {index > 0 && <span className={styles.arrow}> → </span>}
        {label}
      </span>
    ))}
  </div>
)

/** Below the last message: the card that starts the stage, what the agent does now, or why it has stopped. */
function CurrentStep({ handle }: { handle: LoadedStage01 }) {
  const { phase, working, error, failure, elsewhere } = handle.state
  const agent = useStageAgent()
  return (
    <>
      {phase === 'not_started' && !working && !error && !elsewhere && <StartCard handle={handle} />}
      {working && <WorkingLine handle={handle} />}
      {error !== null && !working && (
        <StepFailure handle={handle} title={FAILURE_TITLE[failure ?? 'error']}>
          {failure === 'canceled' && `You stopped ${agent.name} before it finished.`}
        </StepFailure>
      )}
    </>
  )
}
