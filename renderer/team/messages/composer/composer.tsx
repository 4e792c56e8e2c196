/** Where the user writes a message. Text and attachments that aren't sent yet stay with their conversation. */
import { AtSign, Paperclip, Send } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { ProjectCard } from '../../../../main/session/records'
import type { TeamMember } from '../../../../main/team/records'
import { useDraft } from '../../../ui/data'
import { formatCount, OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import { PendingAttachment } from '../attachments/pending-attachment'
import { useKeptList } from '../kept-list'
import { insertMention } from '../mentions'
import type { ComposerItem } from '../thread/outbox'
import styles from './composer.module.css'
import { addFiles, addItem, pendingOf, removeItem, TOO_MANY } from './pending'
import { AttachButton, EmojiButton } from './pickers'
import { SuggestionList, useSuggestions } from './suggestions'
import { ToolButton } from './tool-button'

/**
 * The conversation's id decides which draft and which pending attachments are shown; both are kept
 * outside this component.
 */
interface ComposerProps {
  conversationId: string
  placeholder: string
  /**
   * Blocks the field, the tools and sending. What was already written stays.
   */
  disabled: boolean
  /** Who can be mentioned, in the order in which they are suggested. */
  members: readonly TeamMember[]
  projects: readonly ProjectCard[]
  defaultProjectId: string | null
  /**
   * Called at each change in the field that leaves more than blanks. Emoji and mentions that are
   * inserted by a button don't call it.
   */
  onTyping: () => void
  /** Has to take the message before it returns: the field is emptied at once. */
  onSend: (text: string, items: ComposerItem[]) => Promise<boolean>
}

/**
 * Text, caret and attachments come together here. Each way of changing the text has to update the
 * caret too, because the suggestions are worked out from both.
 */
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
  const field = useRef<HTMLTextAreaElement>(null)
  const [text, setText] = useDraft(`team.message.${conversationId}`, '')
  // A copy of the field's caret, kept as state so that moving it draws the suggestions again. It
  // starts at the end of the restored draft.
  const [caret, setCaret] = useState(text.length)
  const [notice, setNotice] = useState<string | null>(null)
  const suggestions = useSuggestions({
    members,
    text,
    caret,
    disabled,
    // `replaceText` is declared further down; as a function declaration it can be used here
    // already.
    onChoose: member => replaceText(insertMention(text, caret, member.displayName)),
  })

  const attachments = useKeptList(pendingOf(conversationId))
  const isUploading = attachments.some(({ state }) => state === 'uploading')
  const hasFailedFile = attachments.some(({ state }) => state === 'error')
  // Entries without an item, which are uploading or have failed, drop out: one ready file and one
  // uploading file give a single item.
  const readyItems = attachments.flatMap(({ item }) => item ?? [])

  // Measured without the blanks around it, so a message of blanks counts as empty. `send` still
  // hands over the text as it was typed. The length counts UTF-16 units: 👍 alone counts as 2.
  const { length } = text.trim()
  const isTooLong = length > LONGEST.message
  // Attachments alone are enough for a message.
  const isEmpty = length === 0 && readyItems.length === 0
  // The one condition for both the Enter key and the button. A failed file blocks sending until
  // the user removes it, so that no message leaves without a file the user believes to be in it.
  const canSend = !disabled && !isUploading && !hasFailedFile && !isTooLong && !isEmpty

  // Whoever opens a conversation can write at once, unless they are typing in another field or a dialog.
  useEffect(() => {
    // Runs again when `disabled` ends, since a disabled field can't take the focus. Only the
    // focused element itself is tested, which is why the selector also names whatever lies inside
    // a dialog.
    if (!disabled && !document.activeElement?.matches('input, textarea, [role="dialog"] *')) {
      field.current?.focus({ preventScroll: true })
    }
  }, [disabled])

  /** For changes that the user doesn't type: the caret has to be moved as well, once the new text is drawn. */
  function replaceText(next: { text: string; caret: number }) {
    setText(next.text)
    setCaret(next.caret)
    suggestions.show()
    requestAnimationFrame(() => {
      field.current?.focus()
      field.current?.setSelectionRange(next.caret, next.caret)
    })
  }
  // Reads the selection from the field, because the state holds only its start. Selected text is
  // replaced: in "abcdef" with "cd" selected, start is 2 and end is 4, so "X" gives "abXef" with
  // the caret at 3.
  function insertAtCaret(fragment: string) {
    const { selectionStart: start, selectionEnd: end } = field.current!
    replaceText({ text: text.slice(0, start) + fragment + text.slice(end), caret: start + fragment.length })
  }
  // Sets a space before the @ if it would otherwise touch a word: after "Hi" it inserts " @",
  // after "Hi " or in an empty field just "@".
  function beginMention() {
    const textBefore = text.slice(0, field.current!.selectionStart)
    const isAfterWord = /\S$/.test(textBefore)
    insertAtCaret(isAfterWord ? ' @' : '@')
  }

  // Text and items are those of the current drawing, so emptying the field afterwards doesn't
  // change what was handed over. The answer isn't awaited; the user can write the next message at
  // once.
  function send() {
    if (!canSend) return
    void onSend(text, readyItems)
    setText('')
    setCaret(0)
    setNotice(null)
    // Drops nothing that is unfinished: `canSend` has already ruled out uploading and failed
    // files.
    pendingOf(conversationId).change(() => [])
    field.current!.focus()
  }

  async function pickFiles() {
    try {
      const files = await window.plovin!.team.pickFiles()
      // An empty list changes nothing, not even an earlier notice. Files that are too large still
      // count as added, with an error of their own, so the notice is cleared and the status line
      // speaks of the failed file instead.
      if (files.length) setNotice(addFiles(conversationId, files) ? null : TOO_MANY)
    } catch (error) {
      // Some systems have no file dialog until one is installed.
      setNotice((error as Error).message || 'The file dialog failed.')
    }
  }
  function attach(item: ComposerItem, label: string) {
    // An item that fits also clears the notice left by an earlier attempt.
    setNotice(addItem(conversationId, item, label) ? null : TOO_MANY)
    requestAnimationFrame(() => field.current?.focus())
  }

  // The suggestions get each key first. Enter therefore picks the marked member while they claim
  // it, and sends only otherwise. Shift+Enter returns early, so the browser inserts the new line.
  function handleKey(event: KeyboardEvent) {
    // While an input method composes a character, the keys belong to it.
    if (event.nativeEvent.isComposing) return
    const isForSuggestions = suggestions.handleKey(event)
    if (!isForSuggestions) {
      if (event.key !== 'Enter' || event.shiftKey) return
      // May do nothing, for example during an upload. The Enter is swallowed below all the same,
      // so it doesn't add a line to the text.
      send()
    }
    event.preventDefault()
    event.stopPropagation()
  }

  const status = statusLine({ notice, hasFailedFile, length })
  return (
    <div className={styles.composer}>
      <div className={styles.box}>
        <SuggestionList suggestions={suggestions} />
        {attachments.length > 0 && (
          <div className={styles.pending}>
            {attachments.map(({ key, kind, label, state, error }) => (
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
          aria-controls={suggestions.members.length ? suggestions.listId : undefined}
          aria-activedescendant={suggestions.markedMember && suggestions.optionId(suggestions.markedMember)}
          placeholder={placeholder}
          disabled={disabled}
          value={text}
          className={styles.field}
          onChange={({ target }) => {
            setText(target.value)
            // Taken from the same event as the text, so that the suggestions don't see new text
            // with an old caret.
            setCaret(target.selectionStart)
            suggestions.show()
            if (target.value.trim()) onTyping()
          }}
          onSelect={event => setCaret(event.currentTarget.selectionStart)}
          onKeyDown={handleKey}
        />
        <div className={styles.tools}>
          <ToolButton label="Attach files" icon={Paperclip} disabled={disabled} onClick={pickFiles} />
          <ToolButton label="Mention someone" icon={AtSign} disabled={disabled} onClick={beginMention} />
          <EmojiButton disabled={disabled} onPick={insertAtCaret} />
          <AttachButton
            projects={projects}
            defaultProjectId={defaultProjectId}
            disabled={disabled}
            onPick={attach}
          />
          <span className={styles.hint}>
            {OS.shortcut('⏎')} to send · {OS.shortcut('⇧⏎')} new line
          </span>
          <Button
            variant="primary"
            icon={Send}
            loading={isUploading}
            disabled={!canSend && !isUploading}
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

/**
 * What `statusLine` decides from; it gets plain values and reads no state itself.
 */
interface StatusFacts {
  /** What has just gone wrong at picking attachments. */
  notice: string | null
  hasFailedFile: boolean
  /** Of the message, in characters. */
  length: number
}

/** What the user has to know before the message can be sent. Null: nothing. */
function statusLine({ notice, hasFailedFile, length }: StatusFacts) {
  // Only one line is shown, and the order is the priority: the latest notice hides a failed file,
  // and a failed file hides that the text is too long.
  if (notice) return { tone: 'warning', text: notice }
  if (hasFailedFile) {
    return { tone: 'danger', text: 'Remove the files that couldn’t be attached to send the message.' }
  }
  // Exactly the longest length is still allowed, which matches `isTooLong` in the composer.
  if (length <= LONGEST.message) return null
  return {
    tone: 'warning',
    text: `A message has at most ${formatCount(LONGEST.message)} characters, and this one ${formatCount(length)}. Shorten it, or attach it as a file.`,
  }
}
