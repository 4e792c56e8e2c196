/** For what the services have to take at once: without them it would only fail. */
import { NEEDS_CONNECTION, useConnectivity } from '../../../ui/data'
import { Button, type ButtonProps } from '../../../ui/kit'

export function OnlineButton({ disabled, title, ...rest }: ButtonProps) {
  const { online } = useConnectivity()
  return <Button {...rest} disabled={disabled || !online} title={online ? title : NEEDS_CONNECTION} />
}
