/** Where a message is written. What isn't sent yet stays with its conversation. */

import { AtSign, Layers, Paperclip, Send, Smile } from 'lucide-react'
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { ProjectCard } from '../../../../main/session/records'
import type { TeamMember } from '../../../../main/team/records'
import { useDraft } from '../../../ui/data'
import { formatCount, OS, roleLabel } from '../../../ui/format'
import { Button, Popover } from '../../../ui/kit'
import { mentionQuery, TeamAvatar } from '../../common'
import { PendingAttachment } from '../attachments/pending-attachment'
import { useKeptList } from '../kept-list'
import { insertMention } from '../mentions'
import type { ComposerItem } from '../thread/outbox'
import { AttachPicker } from './attach-picker'
import styles from './composer.module.css'
import { EMOJI } from './emoji'
import { addFiles, addItem, pendingOf, removeItem, TOO_MANY } from './pending'
import { ToolButton } from './tool-button'

const MOST_SUGGESTIONS = 6
const STEP: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }

interface ComposerProps {
  conversationId: string
  placeholder: string
  disabled: boolean
  /** Who can be mentioned, in order. */
  members: readonly TeamMember[]
  projects: readonly ProjectCard[]
  defaultProjectId: string | null
  onTyping: () => void
  /** Takes the message over before it returns. */
  onSend: (text: string, items: ComposerItem[]) => Promise<boolean>
}

export function Composer({
  conversationId,
  placeholder,
  disabled,
  members,
  projects,
  defaultProjectId,
  onTyping,
  onSend,
}: ComposerProps) {
  const id = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  const [text, setText] = useDraft(`team.message.${conversationId}`, '')
  const [caret, setCaret] = useState(text.length)
  const [hidden, setHidden] = useState(false)
  const [marked, setMarked] = useState({ query: '', index: 0 })
  const [notice, setNotice] = useState<string | null>(null)
  const pending = useKeptList(pendingOf(conversationId))

  const query = hidden || disabled ? null : mentionQuery(text, caret)
  const suggested =
    query === null
      ? []
      : members
          .filter(({ displayName }) => displayName.toLowerCase().includes(query.toLowerCase()))
          .slice(0, MOST_SUGGESTIONS)
  // Another name begins with its first suggestion.
  const index = marked.query === query ? marked.index : 0
  const uploading = pending.some(({ state }) => state === 'uploading')
  const broken = pending.some(({ state }) => state === 'error')
  const ready = pending.flatMap(({ item }) => item ?? [])
  const tooLong = text.trim().length > LONGEST.message
  const canSend = !disabled && !uploading && !broken && !tooLong && (text.trim() !== '' || ready.length > 0)

  // Whoever opens a conversation writes next, unless they are searching.
  useEffect(() => {
    if (!disabled && !document.activeElement?.matches('input, textarea, [role="dialog"] *')) {
      field.current?.focus({ preventScroll: true })
    }
  }, [disabled])

  /** By something else than the keyboard: the caret has to be told where it is. */
  function edit(next: { text: string; caret: number }) {
    setText(next.text)
    setCaret(next.caret)
    setHidden(false)
    requestAnimationFrame(() => {
      field.current?.focus()
      field.current?.setSelectionRange(next.caret, next.caret)
    })
  }
  function insert(fragment: string) {
    const { selectionStart: start, selectionEnd: end } = field.current!
    edit({ text: text.slice(0, start) + fragment + text.slice(end), caret: start + fragment.length })
  }
  function mention() {
    const before = text.slice(0, field.current!.selectionStart)
    insert(/\S$/.test(before) ? ' @' : '@')
  }
  const choose = (member: TeamMember) => edit(insertMention(text, caret, member.displayName))

  function send() {
    if (!canSend) return
    void onSend(text, ready)
    setText('')
    setCaret(0)
    setNotice(null)
    pendingOf(conversationId).change(() => [])
    field.current!.focus()
  }

  async function pickFiles() {
    try {
      const files = await window.plovin!.team.pickFiles()
      if (files.length) setNotice(addFiles(conversationId, files) ? null : TOO_MANY)
    } catch (error) {
      // Some systems have no dialog until one is installed.
      setNotice((error as Error).message || 'The file dialog failed.')
    }
  }

  function pressed(event: KeyboardEvent) {
    const { key, shiftKey } = event
    // These belong to the input method, which is still composing.
    if (event.nativeEvent.isComposing) return
    const chosen = suggested[index]
    const step = STEP[key]
    if (chosen && step) {
      setMarked({ query: query!, index: (index + step + suggested.length) % suggested.length })
    } else if (chosen && (key === 'Enter' || key === 'Tab')) {
      choose(chosen)
    } else if (chosen && key === 'Escape') {
      setHidden(true)
    } else if (key === 'Enter' && !shiftKey) {
      send()
    } else {
      return
    }
    event.preventDefault()
    event.stopPropagation()
  }

  const optionId = (member: TeamMember) => `${id}-${member.id}`
  const status = notice
    ? ({ tone: 'warning', text: notice } as const)
    : broken
      ? ({ tone: 'danger', text: 'Remove the files that couldn’t be attached to send the message.' } as const)
      : tooLong
        ? ({
            tone: 'warning',
            text: `A message has at most ${formatCount(LONGEST.message)} characters, and this one ${formatCount(text.trim().length)}. Shorten it, or attach it as a file.`,
          } as const)
        : null

  return (
    <div className={styles.composer}>
      <div className={styles.box}>
        {suggested.length > 0 && (
          <div role="listbox" id={`${id}-list`} aria-label="Mention someone" className={styles.suggestions}>
            {suggested.map((member, at) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the field keeps the focus and has the keys
              <div
                key={member.id}
                id={optionId(member)}
                role="option"
                aria-selected={at === index}
                className={styles.suggestion}
                onMouseDown={event => event.preventDefault()}
                onClick={() => choose(member)}
              >
                <TeamAvatar name={member.displayName} size="sm" aria-hidden />
                <span className={styles.cut}>{member.displayName}</span>
                <span className={styles.role}>{roleLabel(member)}</span>
              </div>
            ))}
          </div>
        )}
        {pending.length > 0 && (
          <div className={styles.pending}>
            {pending.map(({ key, kind, label, state, error }) => (
              <PendingAttachment
                key={key}
                attachment={{ kind, label }}
                uploading={state === 'uploading'}
                error={error}
                onRemove={() => removeItem(conversationId, key)}
              />
            ))}
          </div>
        )}
        <textarea
          ref={field}
          rows={1}
          aria-label="Message"
          aria-autocomplete="list"
          aria-controls={suggested.length ? `${id}-list` : undefined}
          aria-activedescendant={suggested[index] && optionId(suggested[index])}
          placeholder={placeholder}
          disabled={disabled}
          value={text}
          className={styles.field}
          onChange={({ target }) => {
            setText(target.value)
            setCaret(target.selectionStart)
            setHidden(false)
            if (target.value.trim()) onTyping()
          }}
          onSelect={event => setCaret(event.currentTarget.selectionStart)}
          onKeyDown={pressed}
        />
        <div className={styles.tools}>
          <ToolButton label="Attach files" icon={Paperclip} disabled={disabled} onClick={pickFiles} />
          <ToolButton label="Mention someone" icon={AtSign} disabled={disabled} onClick={mention} />
          <Popover
            trigger={({ open, toggle }) => (
              <ToolButton
                label="Add an emoji"
                icon={Smile}
                disabled={disabled}
                expanded={open}
                onClick={toggle}
              />
            )}
          >
            {close => (
              <div className={styles.emoji}>
                {EMOJI.map(each => (
                  <button
                    key={each}
                    type="button"
                    aria-label={`Insert ${each}`}
                    onClick={() => {
                      close()
                      insert(each)
                    }}
                  >
                    {each}
                  </button>
                ))}
              </div>
            )}
          </Popover>
          <Popover
            aria-label="Attach stage or artifact"
            trigger={({ open, toggle }) => (
              <Button
                size="sm"
                variant="ghost"
                icon={Layers}
                disabled={disabled}
                aria-haspopup="dialog"
                aria-expanded={open}
                onClick={toggle}
              >
                Attach stage or artifact
              </Button>
            )}
          >
            {close => (
              <AttachPicker
                projects={projects}
                defaultProjectId={defaultProjectId}
                onPick={(item, label) => {
                  setNotice(addItem(conversationId, item, label) ? null : TOO_MANY)
                  close()
                  requestAnimationFrame(() => field.current?.focus())
                }}
              />
            )}
          </Popover>
          <span className={styles.hint}>
            {OS.shortcut('⏎')} to send · {OS.shortcut('⇧⏎')} new line
          </span>
          <Button
            variant="primary"
            icon={Send}
            loading={uploading}
            disabled={!canSend && !uploading}
            onClick={send}
          >
            Send
          </Button>
        </div>
      </div>
      {status && (
        <p role="status" data-tone={status.tone} className={styles.status}>
          {status.text}
        </p>
      )}
    </div>
  )
}
