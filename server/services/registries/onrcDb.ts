/** The application's way to the trade register: its database, and what is asked of it. */
export { getOnrcPool } from '../../config/tradeRegister.ts';
