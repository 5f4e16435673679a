/*
 * Builds ESLint's flat configuration, a list in which a later entry overrides an earlier one for
 * the same file and rule. The recommended sets come first; after them, the entries for Node code
 * and for the client each name a TypeScript project, because the promise rules need type
 * information. The walls rule is registered as a local plugin, and the closing entries add rules
 * for whatever file is linted.
 */
import js from '@eslint/js';
import prettier from 'eslint-config-prettier';
import vue from 'eslint-plugin-vue';
import globals from 'globals';
import ts from 'typescript-eslint';
import { walls } from './eslint.walls.js';

/** After "AS", and after a table. */
const reservedName =
  /\b(AS|(FROM|JOIN) \w+) (cube|empty|function|generated|get|groups|lag|last_value|lead|manual|parallel|rank|row|stored|system|virtual|window)\b/;

/**
 * Prettier's entry has to stay last: it only switches off rules that argue about formatting, so it
 * must follow the sets that switch them on. `reservedName` is written into the selectors as text
 * and read there as a regular expression: `AS rank` and `FROM orders lead` are reported, `AS
 * ranking` is not, since the word has to end there.
 */
export default ts.config(
  { ignores: ['build', 'client/dist', 'node_modules', '.cache', 'landing', 'test/e2e/pictures'] },
  js.configs.recommended,
  ...ts.configs.recommended,
  ...vue.configs['flat/recommended'],
  {
    files: ['{server,contract,desktop,test,bench,samples}/**/*.ts', 'vitest.config.ts'],
    languageOptions: {
      globals: globals.node,
      parserOptions: { project: './tsconfig.json', tsconfigRootDir: import.meta.dirname },
    },
    rules: {
      '@typescript-eslint/no-floating-promises': 'error',
      '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: { arguments: false } }],
    },
  },
  {
    files: ['client/src/**/*.{ts,vue}'],
    languageOptions: {
      globals: globals.browser,
      parserOptions: {
        parser: ts.parser,
        project: './client/tsconfig.json',
        extraFileExtensions: ['.vue'],
        tsconfigRootDir: import.meta.dirname,
      },
    },
    rules: {
      '@typescript-eslint/no-floating-promises': 'error',
      'vue/multi-word-component-names': 'off',
      // An optional property is typed as such.
      'vue/require-default-prop': 'off',
    },
  },
  {
    files: ['{server,contract,client/src}/**/*.{ts,vue}'],
    ignores: ['**/*.test.ts'],
    plugins: { house: { rules: { walls } } },
    rules: { 'house/walls': 'error' },
  },
  { files: ['desktop/*.js'], languageOptions: { globals: globals.browser } },
  { files: ['scripts/**/*.mjs', '*.js'], languageOptions: { globals: globals.node } },
  {
    rules: {
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', ignoreRestSiblings: true }],
      'no-empty': ['error', { allowEmptyCatch: false }],
      'no-restricted-syntax': [
        'error',
        {
          selector: 'ObjectExpression > SpreadElement > ObjectExpression',
          message: 'Write the fields themselves: of these the compiler finds no misspelt name.',
        },
        {
          selector: `:matches(TemplateElement[value.raw=${reservedName}], Literal[value=${reservedName}])`,
          message: 'MySQL reserves this word, though MariaDB does not: choose another name.',
        },
      ],
    },
  },
  prettier,
);
