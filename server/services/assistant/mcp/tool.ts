import { fromJsonSchema, type CallToolResult, type McpServer } from '@modelcontextprotocol/server';
import { withSources } from '../../../base/documents/source.ts';
import { callerGone } from '../../../base/outside/outsideService.ts';
import { analysisPlaces } from '../../../base/work/places.ts';
import { cutText } from '../../../utils/cutText.ts';
import { isLogged, messageOf, toldMessage } from '../../../utils/errors.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { replyValue } from '../../../utils/replies.ts';
import { firmMeant, requireFirm, type Caller } from './caller.ts';

export { requireFirm, type Caller } from './caller.ts';
export { listed, num, omittedOf } from './values.ts';

/** What a tool may be told, as its schema says it. */
export interface Field<Value> {
  schema: Record<string, unknown>;
  isOptional?: true;
  /** For the types alone. */
  readonly value?: Value;
}

export const text = (description: string, bounds: Bounds = {}): Field<string> => ({
  schema: { type: 'string', ...bounds, description },
});
export const whole = (description: string, minimum?: number, maximum?: number): Field<number> => ({
  schema: { type: 'integer', minimum, maximum, description },
});
export const flag = (description: string): Field<boolean> => ({ schema: { type: 'boolean', description } });
export const oneOf = <const Value extends string>(description: string, values: readonly Value[]) =>
  ({ schema: { type: 'string', enum: values, description } }) as Field<Value>;
export const optional = <Value>({ schema }: Field<Value>): Field<Value | undefined> => ({
  schema,
  isOptional: true,
});

interface Bounds {
  minLength?: number;
  maxLength?: number;
  pattern?: string;
  format?: 'email';
}

export const monthPattern = { pattern: '^\\d{4}-(0[1-9]|1[0-2])$' };
/** Each of its words is looked for in every name. */
export const asName = { maxLength: 200 };
export const dayPattern = { pattern: '^\\d{4}-\\d{2}-\\d{2}$' };

export const partnerName = optional(text('Doar partenerii cu acest text în nume sau în CUI', asName));

/** The fields by which most tools are told what to read. */
export const ofFirm = { cui: text('CUI-ul firmei (din lista_firme)') };
export const ofImport = {
  ...ofFirm,
  import_id: optional(whole('ID-ul declarației (implicit: ultima)')),
  luna: optional(text('Luna dorită, format YYYY-MM, în loc de import_id', monthPattern)),
};

type Fields = Record<string, Field<unknown>>;
type Input<Of extends Fields> = { [Name in keyof Of]: Of[Name] extends Field<infer Value> ? Value : never };

interface Declaration<Of extends Fields> {
  name: string;
  title: string;
  /** By which an assistant chooses the tool: what it answers, from where, and to which questions. */
  description: string;
  fields: Of;
  /** Answers for any company, whatever the key. */
  isPublic?: true;
  /** Does something that others see: clients ask their user first. */
  acts?: true;
  /** Gives the value of the reply; what it refuses is told to the assistant. */
  run: (input: Input<Of>, caller: Caller) => unknown;
}

export interface Tool {
  name: string;
  register: (server: McpServer, caller: Caller) => void;
}

export function tool<const Of extends Fields>(declaration: Declaration<Of>): Tool {
  const { name, title, description, fields, isPublic, acts, run } = declaration;
  const inputSchema = fromJsonSchema<Record<string, unknown>>({
    type: 'object',
    properties: Object.fromEntries(
      Object.entries(fields).map(([field, { schema }]) => [field, defined(schema)]),
    ),
    required: Object.keys(fields).filter((field) => !fields[field]?.isOptional),
  });
  const annotations = acts
    ? { title, readOnlyHint: false, destructiveHint: false, idempotentHint: false, openWorldHint: true }
    : { title, readOnlyHint: true, openWorldHint: isPublic === true };
  return {
    name,
    register: (server, caller) =>
      server.registerTool(name, { title, description, inputSchema, annotations }, async (given) => {
        const input = Object.fromEntries(Object.keys(fields).map((field) => [field, given[field]]));
        try {
          refuseOthers(given, fields);
          if (!isPublic && typeof input.cui === 'string') {
            const code = firmMeant(input.cui);
            // Some clients send an empty text for what they leave out.
            input.cui = code === '' && fields.cui?.isOptional ? undefined : code;
            if (input.cui !== undefined) requireFirm(caller, code);
          }
          const answer = async () => {
            // A request may bring a hundred calls.
            await turnOfEventLoop();
            return run(input as Input<Of>, caller);
          };
          // Each call of many waits for its own turn; what the registers say of a company reads no import.
          const read = () => withSources(() => analysisPlaces.use(answer, { gone: callerGone() }));
          return replyOf(await (isPublic ? answer() : read()));
        } catch (error) {
          if (error instanceof Refusal) return failure(`Eroare: ${error.message}`);
          if (!isLogged(error)) console.error(`[MCP ${name}]`, messageOf(error));
          return failure(toldMessage(error));
        }
      }),
  };
}

/** A month under a wrong name would be answered with the latest one, and nobody would hear of it. */
function refuseOthers(given: Record<string, unknown>, fields: Fields): void {
  const unknown = Object.keys(given).filter((name) => !Object.hasOwn(fields, name));
  if (unknown.length === 0) return;
  const known = Object.keys(fields).join(', ') || 'niciun parametru';
  throw new Refusal(
    400,
    `Parametru necunoscut: ${cutText(unknown.join(', '), 100, '…') ?? ''}. Se pot trimite: ${known}.`,
  );
}

function replyOf(value: unknown): CallToolResult {
  const written = typeof value === 'string' ? value : JSON.stringify(value, replyValue, 1);
  return { content: [{ type: 'text', text: written }] };
}

function failure(message: string): CallToolResult {
  return { isError: true, content: [{ type: 'text', text: message }] };
}

function defined(schema: Record<string, unknown>) {
  return Object.fromEntries(Object.entries(schema).filter(([, value]) => value !== undefined));
}
