import type { AiProvider } from './account.ts';

export interface AiModel {
  id: string;
  label: string;
  /** What it is good for, where only a few stand side by side. */
  note?: string;
  /** Such a model uses up part of an answer's length before the first word. */
  thinksFirst?: true;
}

interface ProviderOfModels {
  name: string;
  /** Over its models in a list of all. */
  group: string;
  /** Answers when nobody has chosen another. */
  defaultModel: string;
  models: AiModel[];
}

/** Who can answer, with which models; one that is retired is a line less. */
export const aiProviders: Record<AiProvider, ProviderOfModels> = {
  anthropic: {
    name: 'Anthropic',
    group: 'Anthropic (Claude)',
    defaultModel: 'claude-opus-4-6',
    models: [
      { id: 'claude-opus-4-8', label: 'Claude Opus 4.8', note: 'cel mai capabil' },
      { id: 'claude-opus-4-6', label: 'Claude Opus 4.6' },
      { id: 'claude-sonnet-4-6', label: 'Claude Sonnet 4.6', note: 'echilibrat' },
      { id: 'claude-haiku-4-5', label: 'Claude Haiku 4.5', note: 'rapid, ieftin' },
    ],
  },
  openai: {
    name: 'OpenAI',
    group: 'OpenAI (GPT)',
    defaultModel: 'gpt-4o',
    models: [
      { id: 'gpt-4o', label: 'GPT-4o', note: 'recomandat' },
      { id: 'gpt-4o-mini', label: 'GPT-4o mini', note: 'ieftin' },
      { id: 'o3-mini', label: 'o3-mini', note: 'raționament', thinksFirst: true },
    ],
  },
  glm: {
    name: 'GLM (Z.ai)',
    group: 'GLM (Zhipu, Z.ai)',
    defaultModel: 'glm-4.6',
    models: [
      { id: 'glm-4.6', label: 'GLM-4.6', thinksFirst: true },
      { id: 'glm-4.5-air', label: 'GLM-4.5 Air', thinksFirst: true },
    ],
  },
  minimax: {
    name: 'MiniMax',
    group: 'MiniMax',
    defaultModel: 'MiniMax-Text-01',
    models: [{ id: 'MiniMax-Text-01', label: 'MiniMax-Text-01' }],
  },
  deepseek: {
    name: 'DeepSeek',
    group: 'DeepSeek',
    defaultModel: 'deepseek-chat',
    models: [
      { id: 'deepseek-chat', label: 'DeepSeek Chat (V3)' },
      { id: 'deepseek-reasoner', label: 'DeepSeek Reasoner (R1)', thinksFirst: true },
    ],
  },
  gemini: {
    name: 'Google Gemini',
    group: 'Google Gemini',
    defaultModel: 'gemini-2.5-flash',
    models: [
      { id: 'gemini-2.5-flash', label: 'Gemini 2.5 Flash', thinksFirst: true },
      { id: 'gemini-2.5-pro', label: 'Gemini 2.5 Pro', thinksFirst: true },
    ],
  },
};
