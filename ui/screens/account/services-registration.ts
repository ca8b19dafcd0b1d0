export {
  persistOrvelServicesRegistration,
  registrationStatusPvar,
  servicesTokenPvar,
} from '../../../sdk/data/settings/app-settings';
