/** Whether a service can be used from here. */
import type { ConnectorStatus } from '../../../../common/connections'

export const isUsable = ({ authorized, error }: ConnectorStatus) => authorized && !error
