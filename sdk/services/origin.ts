import { environmentSetting } from '../util/environment';

/** The address of the optional cloud service. Unset, nobody is contacted. */
export const ORVEL_SERVICES_URL = environmentSetting('ORVEL_SERVICES_URL');

/** The address of the link to the service contains it, and so does that of every relayed link. */
export const CLOUD_RELAY_HOSTNAME =
  ORVEL_SERVICES_URL && URL.canParse(ORVEL_SERVICES_URL)
    ? new URL(ORVEL_SERVICES_URL).hostname
    : undefined;

export const NO_SERVICE_MESSAGE = 'This needs a cloud service, and ORVEL_SERVICES_URL names none';
