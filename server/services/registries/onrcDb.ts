import { settings } from '../../config/settings.ts';
import {
  getPartnersSharingAdministrator as sharingHere,
  verifyCuiBatch as verifyHere,
} from './onrc/batch.ts';
import { getPartnersSharingAdministratorRemote, verifyCuiBatchRemote } from './onrc/remote.ts';

/** What the application asks of the trade register. */
export { getOnrcPool } from '../../config/tradeRegister.ts';
export { searchFirme } from './onrc/search.ts';
export { inSearchPlace, searchAsTyped } from './onrc/places.ts';
export { getFirmaByCodInm, getFirmaByCui } from './onrc/sheet.ts';
export { getCompanyConnections, getFirmePentruReprezentant } from './onrc/people.ts';
export { clearGeoCache, getGeoFirme, getGeoJudet, getGeoJudete } from './onrc/geo.ts';
export {
  getAdresaByCodInm,
  getAdresaOptiuni,
  getFirmeTopAdresa,
  getTopAdrese,
  searchFirmeByAdresa,
} from './onrc/address.ts';
export { getCaenDenumiri, getCaenNote, getFirmePentruCaen, searchCaen } from './onrc/caen.ts';
export { getMeta } from './onrc/meta.ts';
export { sortableDate } from './onrc/states.ts';
export { ACTIVE_STATE_CODES, problemOfState, TRANSFER_STATE_CODES } from '../../../contract/tradeRegister.ts';

/** Whether lists of firms can be looked up, here or at the public service; checks of partners need no more. */
export const canVerifyPartners = (): boolean => settings.onrc.configured || settings.onrc.remoteUrl !== null;

/** The register's state of many firms: an entry for each distinct code of 2 to 10 digits. */
export const verifyCuiBatch: typeof verifyHere = (cuiList) =>
  settings.onrc.remoteUrl ? verifyCuiBatchRemote(cuiList) : verifyHere(cuiList);

/** The partners that share a legal representative with a company. */
export const getPartnersSharingAdministrator: typeof sharingHere = (selfCui, partnerCuis) =>
  settings.onrc.remoteUrl
    ? getPartnersSharingAdministratorRemote(selfCui, partnerCuis)
    : sharingHere(selfCui, partnerCuis);
