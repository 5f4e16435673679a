import { Router } from 'express';

export const settingsRoutes = Router();
