import { dirname, relative, resolve, sep } from 'node:path';

/** Who may import whom on the server, lowest first: a folder uses those before it, never one beside or after it. */
const serverFloors = [
  ['server/utils', 'server/data'],
  ['server/config'],
  ['server/base'],
  ['server/migrate'],
  ['server/services'],
  ['server/middleware'],
  ['server/routes', 'server/jobs'],
];

/** The same among the subjects of `server/services`. */
const subjectFloors = [
  ['accounts', 'registries', 'books'],
  ['corelatii'],
  ['exports', 'statements', 'efactura', 'monitoring'],
  ['analyses'],
  ['firms'],
  ['declarations'],
  ['intake', 'assistant', 'support'],
].map((floor) => floor.map((subject) => `server/services/${subject}`));

const subjects = subjectFloors.flat();

/** The same among the rooms of a subject, above what stands beside them. */
const roomFloors = Object.entries({
  books: [['journal'], ['documents', 'periods'], ['index.ts'], ['views']],
  declarations: [['uploaded', 'booked'], ['filed'], ['compared']],
}).map(([subject, floors]) => {
  const folder = `server/services/${subject}`;
  return [[folder], ...floors.map((floor) => floor.map((room) => `${folder}/${room}`))];
});

const pageFolder = /^client\/src\/pages\/[^/]+\/[^/]+\//;

const paidVat = 'server/services/declarations/booked/paidVat/';

/** Why one file of the project may not import another, or nothing. Both are paths from the root. */
export function wallBetween(from, to) {
  if (from.startsWith('contract/') && !to.startsWith('contract/')) return 'contract/ stands on nothing else';
  if (from.startsWith('server/')) {
    if (to.startsWith('client/')) return 'the server knows nothing of the client';
    if (to.startsWith(paidVat) && !from.startsWith(paidVat) && to !== `${paidVat}index.ts`)
      return 'VAT on payment is asked by its index alone';
    const floors = [serverFloors, subjectFloors, ...roomFloors];
    return floors.map((some) => upwards(some, from, to)).find(Boolean);
  }
  if (!from.startsWith('client/src/')) return;
  if (to.startsWith('server/')) return 'the client knows the server by contract/ alone';
  if (from.startsWith('client/src/ui/') && /^client\/src\/(?!ui\/)/.test(to))
    return 'the kit (ui) stands on nothing else of the client';

  const page = to.match(pageFolder)?.[0];
  if (page && from !== 'client/src/pages/index.ts' && !from.startsWith(page))
    return "a page's folder is its own; what several show belongs into parts/";
}

/** A subject that no floor lists would have no walls at all. */
export function isOutsideWalls(file) {
  const subject = file.match(/^server\/services\/[^/]+(?=\/)/)?.[0];
  return subject !== undefined && !subjects.includes(subject);
}

function upwards(floors, from, to) {
  const place = (file) => {
    const holds = (folder) => `${file}/`.startsWith(`${folder}/`);
    const floor = floors.findLastIndex((folders) => folders.some(holds));
    return { floor, folder: floors[floor]?.find(holds) };
  };
  const [user, used] = [place(from), place(to)];
  if (user.floor < 0 || used.floor < 0 || user.folder === used.folder || used.floor < user.floor) return;
  return `${user.folder} stands below or beside ${used.folder}`;
}

/**
 * On which side a program writes a line says nothing by itself: `books/` tells what the file means by it. CNT-003 is about
 * the mark.
 */
const readersOfMarks =
  /^server\/(?!services\/)|\.test\.ts$|^server\/services\/(books|intake\/saftImporter)\/|\/invoiceAccounts\/accounts\.ts$/;

/** A service that takes a place while its route holds one may wait for ever: then nobody's analysis begins any more. */
const takersOfPlaces = /^server\/(routes|base)\/|^server\/services\/assistant\/mcp\/tool\.ts$/;
const sharedPlaces = 'server/base/work/places.ts';
/** Imports are no answers to requests; the others take no place while they hold one. */
const forServices = ['importPlaces', 'awayFromPlaces', 'askingAhead', 'asSharedWork'];

/** Lint rule: imports stay within the walls of ARCHITECTURE.md, "Who may import whom". */
export const walls = {
  create(context) {
    const from = relative(context.cwd, context.filename).split(sep).join('/');
    const check = ({ source, specifiers = [] }) => {
      const path = source?.value;
      if (typeof path !== 'string' || !path.startsWith('.')) return;
      const to = relative(context.cwd, resolve(dirname(context.filename), path))
        .split(sep)
        .join('/');
      const reason = wallBetween(from, to);
      if (reason) context.report({ node: source, message: `${to}: ${reason}.` });
      if (to !== sharedPlaces || takersOfPlaces.test(from)) return;
      for (const node of specifiers.filter(({ imported }) => !forServices.includes(imported?.name)))
        context.report({
          node,
          message: 'A place is taken where the request is answered, never in a service.',
        });
    };
    const checkMark = (node, text) => {
      if (text.includes('debit_credit_indicator') && from.startsWith('server/') && !readersOfMarks.test(from))
        context.report({ node, message: 'Ask books/ what a line means: its side alone does not tell.' });
    };
    return {
      Program(node) {
        if (isOutsideWalls(from))
          context.report({ node, message: `Give ${dirname(from)} its floor in eslint.walls.js.` });
      },
      TemplateElement: (node) => checkMark(node, node.value.raw),
      Literal: (node) => checkMark(node, String(node.value)),
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    };
  },
};
