/** For what the services have to take at once: without them it would only fail. */
import { type Lack, lackText } from '../../../common/who-can'
import { NEEDS_CONNECTION, useConnectivity } from '../data'
import { Button, type ButtonProps } from '../kit'

interface OnlineButtonProps extends ButtonProps {
  /** What is missing here for the work that the button starts. */
  lacks?: readonly Lack[]
}

export function OnlineButton({ lacks = [], disabled, title, ...rest }: OnlineButtonProps) {
  const { online } = useConnectivity()
  const [lack] = lacks
  return (
    <Button
      {...rest}
      disabled={disabled || !online || lack !== undefined}
      title={online ? (lack ? lackText(lack) : title) : NEEDS_CONNECTION}
    />
  )
}
