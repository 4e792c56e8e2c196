/** The second factor: a code that went out by mail. */
import { MailCheck } from 'lucide-react'
import { type FormEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { AuthNotice } from '../../../main/session/session-types'
import { Button, Field, InlineAlert, Input } from '../kit'
import { useAuth } from '../session'
import { info, type Notice, problem } from './attempt'
import { AuthLayout } from './auth-layout'
import styles from './form.module.css'
import { Heading } from './heading'
import { useSecondsUntil } from './wait'

/**
 * Shared by the cut in the field, the check in `verify` and the disabled state of the button, so
 * these agree. The “6-digit” texts and the placeholder are written out and have to be changed
 * along with it.
 */
const DIGITS = 6

/** Mails the code: the first one when the screen is shown, and others when the user asks for them. */
function useCodeMails(setNotice: (notice: Notice | null) => void) {
  // Both calls give an answer with `ok`, which `noteAnswer` turns into state. The notices go
  // through the caller's `setNotice`, so mailing and verifying share one place on the screen and
  // the latest message replaces the one before.
  const { twoFactorChallenge, twoFactorResend } = useAuth()
  const [isResending, setIsResending] = useState(false)
  // Zero is a moment long past, so the countdown starts at 0 and the user can ask for another code
  // until an answer brings a delay.
  const [resendAt, setResendAt] = useState(0)
  /** Whether there is a code in the user's mail. */
  const [isSent, setIsSent] = useState(true)
  const secondsToResend = useSecondsUntil(resendAt)

  /** Answers whether the mail was refused because the last one is too recent. */
  function noteAnswer(answer: AuthNotice) {
    // With a `retryAfterMs` of 30000, `resendAt` lies half a minute ahead, and the button is
    // disabled and counts down from 30 s. An answer without a delay leaves the earlier moment as
    // it is.
    const delayMs = answer.ok ? undefined : answer.error.retryAfterMs
    if (delayMs) setResendAt(Date.now() + delayMs)
    // Compared with undefined rather than tested for truth: a delay of 0 still means that the last
    // mail was too recent, though it starts no countdown.
    const isTooSoon = delayMs !== undefined
    // A refusal for being too recent counts as sent, because an earlier code is already in the
    // mail. Other failures turn the heading from “we sent to” into “we send to”.
    setIsSent(answer.ok || isTooSoon)
    return isTooSoon
  }

  const hasSentFirst = useRef(false)
  // An effect event sees the current `setNotice` and `noteAnswer` without being a dependency,
  // which lets the effect below keep its empty list and not mail again on a later render.
  const sendFirstCode = useEffectEvent(async () => {
    const answer = await twoFactorChallenge()
    // Asked before `answer.ok`, since a refusal for being too recent is not ok either and would
    // otherwise be shown as a problem, although the user has a code to enter.
    if (noteAnswer(answer)) setNotice(info('We already sent a code to your email.'))
    else if (answer.ok) setNotice(info(answer.message || 'We sent a code to your email.'))
    else setNotice(problem(answer.error.message || 'We couldn’t send the code.'))
  })
  useEffect(() => {
    // Once for each time that the screen is shown, also where React mounts everything twice.
    if (!hasSentFirst.current) void sendFirstCode()
    // Set without waiting for the answer. A second run of the effect comes long before the mail
    // service replies and would send another code.
    hasSentFirst.current = true
  }, [])

  async function resend() {
    setNotice(null)
    setIsResending(true)
    const answer = await twoFactorResend()
    setIsResending(false)
    // The return value is left aside here. The user asked for this mail, so a refusal for being
    // too recent is shown as a problem, while the countdown starts all the same.
    noteAnswer(answer)
    setNotice(
      answer.ok
        ? info(answer.message || 'We sent a new code.')
        : problem(answer.error.message || 'We couldn’t send a new code.'),
    )
  }

  return { isSent, isResending, secondsToResend, resend }
}

export function TwoFactorScreen() {
  const { user, twoFactorVerify, logout } = useAuth()
  // Holds digits only, six at most, because the field strips and cuts what is typed or pasted:
  // “12a 34567” becomes “123456”.
  const [code, setCode] = useState('')
  const [notice, setNotice] = useState<Notice | null>(null)
  const [verifying, setVerifying] = useState(false)
  const { isSent, isResending, secondsToResend, resend } = useCodeMails(setNotice)
  const field = useRef<HTMLInputElement>(null)

  async function verify(event: FormEvent) {
    event.preventDefault()
    // Keeps the button's rule for the handler as well: no request for a short code, and no second
    // one while the first is running.
    if (code.length < DIGITS || verifying) return
    setNotice(null)
    setVerifying(true)
    const verified = await twoFactorVerify(code)
    setVerifying(false)
    // On success nothing is reset here; the code stays in the field. Only a refused code is
    // cleared, so that the next one can be typed at once.
    if (verified.ok) return
    setCode('')
    setNotice(problem(verified.error.message || 'Invalid code.'))
  }

  // The field is disabled while the code is verified, and loses the focus by that.
  useEffect(() => {
    // Runs on the first render too, so the field has the focus when the screen appears, and again
    // after a refused code, once the field is enabled.
    if (!verifying) field.current?.focus()
  }, [verifying])

  return (
    <AuthLayout>
      <Heading title="Two-factor check">
        {isSent ? 'Enter the 6-digit code we sent to' : 'Signing in takes a 6-digit code that we send to'}{' '}
        {user?.email ? <strong>{user.email}</strong> : 'your email'}.
      </Heading>
      <form className={styles.form} noValidate onSubmit={verify}>
        {notice && (
          <InlineAlert tone={notice.tone} icon={notice.tone === 'info' ? MailCheck : undefined}>
            {notice.text}
          </InlineAlert>
        )}
        <Field label="Verification code" hint="6 digits">
          <Input
            ref={field}
            mono
            inputMode="numeric"
            autoComplete="one-time-code"
            placeholder="••••••"
            value={code}
            disabled={verifying}
            onChange={event => setCode(event.target.value.replace(/\D/g, '').slice(0, DIGITS))}
          />
        </Field>
        <Button type="submit" variant="primary" loading={verifying} disabled={code.length < DIGITS}>
          {verifying ? 'Verifying…' : 'Verify and continue'}
        </Button>
        <div className={styles.line}>
          <Button variant="link" disabled={secondsToResend > 0 || isResending} onClick={resend}>
            {secondsToResend > 0 ? `Resend code in ${secondsToResend} s` : 'Resend code'}
          </Button>
          <Button variant="link" onClick={logout}>
            Use a different account
          </Button>
        </div>
      </form>
    </AuthLayout>
  )
}
