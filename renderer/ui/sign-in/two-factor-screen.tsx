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

const DIGITS = 6

export function TwoFactorScreen() {
  const { user, twoFactorChallenge, twoFactorResend, twoFactorVerify, logout } = useAuth()
  const [code, setCode] = useState('')
  const [notice, setNotice] = useState<Notice | null>(null)
  const [verifying, setVerifying] = useState(false)
  const [resending, setResending] = useState(false)
  const [resendAt, setResendAt] = useState(0)
  const [isSent, setSent] = useState(true)
  const wait = useSecondsUntil(resendAt)
  const field = useRef<HTMLInputElement>(null)

  function holdResend(sent: AuthNotice) {
    const delay = sent.ok ? undefined : sent.error.retryAfterMs
    if (delay) setResendAt(Date.now() + delay)
    setSent(sent.ok || delay !== undefined)
    return delay !== undefined
  }

  const challenged = useRef(false)
  const challenge = useEffectEvent(async () => {
    const sent = await twoFactorChallenge()
    if (holdResend(sent)) setNotice(info('We already sent a code to your email.'))
    else if (sent.ok) setNotice(info(sent.message || 'We sent a code to your email.'))
    else setNotice(problem(sent.error.message || 'We couldn’t send the code.'))
  })
  useEffect(() => {
    // Once for each time that the screen is shown, also where React mounts everything twice.
    if (!challenged.current) void challenge()
    challenged.current = true
  }, [])

  async function resend() {
    setNotice(null)
    setResending(true)
    const sent = await twoFactorResend()
    setResending(false)
    holdResend(sent)
    setNotice(
      sent.ok
        ? info(sent.message || 'We sent a new code.')
        : problem(sent.error.message || 'We couldn’t send a new code.'),
    )
  }

  async function verify(event: FormEvent) {
    event.preventDefault()
    if (code.length < DIGITS || verifying) return
    setNotice(null)
    setVerifying(true)
    const verified = await twoFactorVerify(code)
    setVerifying(false)
    if (verified.ok) return
    setCode('')
    setNotice(problem(verified.error.message || 'Invalid code.'))
  }
  // A disabled field loses the focus, and can't take it.
  useEffect(() => {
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
          <Button variant="link" disabled={wait > 0 || resending} onClick={resend}>
            {wait > 0 ? `Resend code in ${wait} s` : 'Resend code'}
          </Button>
          <Button variant="link" onClick={logout}>
            Use a different account
          </Button>
        </div>
      </form>
    </AuthLayout>
  )
}
