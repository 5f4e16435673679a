import { Router } from 'express';

export const watchedFolderRoutes = Router();
