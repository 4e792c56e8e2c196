/** Whether a service can be used from here. */
import type { ConnectorStatus } from '../../../../main/integrations/connector'

export const isUsable = ({ authorized, error }: ConnectorStatus) => authorized && !error
