/** The conversation between the user and the stage’s agent, with the questions that wait and the field to answer in. */
import { ArrowDown } from 'lucide-react'
import { type RefObject, useMemo, useState } from 'react'
import type { Stage01View } from '../../../../main/stages/definition/premise/records'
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
import { composerHint, pairQuestions, pendingQuestions, TRAIL, withoutRepeated } from './items'

/** Lines of the field. Answers to several questions need room, but not on the card, and not while they are read. */
function rowsFor({ phase, working }: Stage01View, cardOpen: boolean) {
  if (phase !== 'answering' && phase !== 'spec_questions') return cardOpen ? 1 : 2
  return cardOpen || working ? 1 : 4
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

  /** What a colleague’s approval has cut short can go with the next change. */
  const [unsent] = useDraft(messageKey(projectId), '')

  const paired = useMemo(() => pairQuestions(conversation), [conversation])
  const waiting = useMemo(() => pendingQuestions(paired), [paired])
  const items = withoutRepeated(paired, working || missingRepository ? null : error)
  const end = useFollowEnd(items.length)

  /** Questions whose card the user has put away. They are known by what they say: their entry may get another id. */
  const [dismissed, setDismissed] = useState<string | null>(null)
  /** Without it there is nobody to write to: whoever approves the SPEC leaves the agent’s last questions open. */
  const hint = canRun ? composerHint(phase, agent.name) : null
  const answerable = waiting !== null && hint !== null && !working
  const waitingKey = waiting?.entry.kind === 'assistant' ? apiCacheKey(waiting.entry.text) : null
  const cardOpen = answerable && dismissed !== waitingKey

  const placeholder = cardOpen
    ? 'Or answer in your own words…'
    : answerable
      ? `Answer ${agent.name}’s questions in your own words…`
      : hint

  return (
    <Pane aria-label="Conversation">
      <PaneHead title="Conversation">
        <div className={styles.trail}>
          {TRAIL.map(({ label, phases }, index) => (
            <span key={label} className={cx(phases.includes(phase) && styles.now)}>
              {index > 0 && <span className={styles.arrow}> → </span>}
              {label}
            </span>
          ))}
        </div>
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
            {items.slice(end.first).map((item, offset) => {
              // An entry is known by its place: it gets another id once it is saved, and must not be drawn anew for it.
              const key = end.first + offset
              if (!item.questions) return <Entry key={key} entry={item.entry} onSelectDoc={onSelectDoc} />
              const isWaiting = item === waiting
              return (
                <QuestionsEntry
                  key={key}
                  item={item}
                  card={
                    isWaiting &&
                    cardOpen && (
                      <QuestionCard
                        key={waitingKey}
                        questions={item.questions}
                        draftKey={`${projectId}:${waitingKey}`}
                        sending={pending}
                        onSubmit={handle.answer}
                        onDismiss={() => {
                          setDismissed(waitingKey)
                          composer.current?.focus()
                        }}
                      />
                    )
                  }
                  reopen={isWaiting && answerable && !cardOpen ? () => setDismissed(null) : null}
                />
              )
            })}
            {phase === 'not_started' && !working && !error && !state.elsewhere && (
              <StartCard handle={handle} />
            )}
            {working && <WorkingLine handle={handle} />}
            {error !== null && !working && (
              <StepFailure handle={handle} title={FAILURE_TITLE[state.failure ?? 'error']}>
                {state.failure === 'canceled' && `You stopped ${agent.name} before it finished.`}
              </StepFailure>
            )}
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
          rows={rowsFor(state, cardOpen)}
          busy={busy}
          pending={pending}
          onSend={phase === 'spec_review' ? handle.requestChanges : handle.reply}
        />
      )}
    </Pane>
  )
}
