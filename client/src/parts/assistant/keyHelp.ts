import type { AiProvider } from '../../../../contract/account.ts';

interface KeyHelp {
  /** Where the provider gives keys out. */
  host: string;
  address: string;
  /** How to get there from the first page of that site. */
  way: string;
  placeholder: string;
}

export const aiProviderKeyHelp: Record<AiProvider, KeyHelp> = {
  anthropic: {
    host: 'console.anthropic.com',
    address: 'https://console.anthropic.com/settings/keys',
    way: ' → Settings → API Keys.',
    placeholder: 'sk-ant-...',
  },
  openai: {
    host: 'platform.openai.com',
    address: 'https://platform.openai.com/api-keys',
    way: ' → API keys.',
    placeholder: 'sk-proj-...',
  },
  glm: {
    host: 'z.ai',
    address: 'https://z.ai/manage-apikey/apikey-list',
    way: ' → API Keys.',
    placeholder: 'cheia Z.ai...',
  },
  minimax: {
    host: 'platform.minimax.io',
    address: 'https://platform.minimax.io/user-center/basic-information/interface-key',
    way: ' → Interface Key.',
    placeholder: 'cheia MiniMax...',
  },
  deepseek: {
    host: 'platform.deepseek.com',
    address: 'https://platform.deepseek.com/api_keys',
    way: ' → API keys.',
    placeholder: 'sk-...',
  },
  gemini: {
    host: 'aistudio.google.com',
    address: 'https://aistudio.google.com/apikey',
    way: ' (Google AI Studio).',
    placeholder: 'cheia Google AI...',
  },
};

export const priceLists = {
  anthropic: 'https://www.anthropic.com/pricing',
  openai: 'https://openai.com/api/pricing/',
};
