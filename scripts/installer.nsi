; Installs the desktop program for one user, without administrator rights. Silent with /S; in sight, it starts the
; program when it is done. The user's data lie elsewhere, and nothing here touches them.
Target amd64-unicode
RequestExecutionLevel user
SetCompressor /SOLID lzma
Name "Corvanta"
OutFile "${INSTALLER}"
BrandingText "Corvanta ${VERSION}"
ShowInstDetails nevershow
ShowUninstDetails nevershow
AutoCloseWindow true
LoadLanguageFile "${NSISDIR}\Contrib\Language files\Romanian.nlf"

!define UNINSTALL "Software\Microsoft\Windows\CurrentVersion\Uninstall\Corvanta"
!define SHORTCUT "$SMPROGRAMS\Corvanta.lnk"
!define DESKTOP_SHORTCUT "$DESKTOP\Corvanta.lnk"

Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

Function .onInit
  ; Never another folder: the one before is removed.
  StrCpy $INSTDIR "$LOCALAPPDATA\Programs\Corvanta"
FunctionEnd

Section
  ; The version before stays whole until this one is there.
  RMDir /r "$INSTDIR\new"
  SetOutPath "$INSTDIR\new"
  ClearErrors
  File /r "${APP}\*"
  IfErrors 0 unpacked
    SetOutPath "$INSTDIR"
    RMDir /r "$INSTDIR\new"
    MessageBox MB_OK|MB_ICONSTOP "Corvanta nu a putut fi instalat. Verificați spațiul liber pe disc." /SD IDOK
    SetErrorLevel 2
    Abort
  unpacked:
  SetOutPath "$INSTDIR"

  RMDir /r "$INSTDIR\old"
  IfFileExists "$INSTDIR\app\*.*" 0 place
  again:
  StrCpy $0 0
  wait:
    ClearErrors
    Rename "$INSTDIR\app" "$INSTDIR\old"
    IfErrors 0 place
    ; A program that was just closed is still ending.
    Sleep 500
    IntOp $0 $0 + 1
    IntCmp $0 40 0 wait
  MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "Corvanta este deschis sau termină un import. Închideți programul, așteptați puțin, apoi încercați din nou." /SD IDCANCEL IDRETRY again
  RMDir /r "$INSTDIR\new"
  SetErrorLevel 2
  Abort

  place:
  ClearErrors
  Rename "$INSTDIR\new" "$INSTDIR\app"
  IfErrors 0 placed
    Rename "$INSTDIR\old" "$INSTDIR\app"
    MessageBox MB_OK|MB_ICONSTOP "Corvanta nu a putut fi instalat." /SD IDOK
    SetErrorLevel 2
    Abort
  placed:
  RMDir /r "$INSTDIR\old"

  WriteUninstaller "$INSTDIR\uninstall.exe"
  CreateShortcut "${SHORTCUT}" "$INSTDIR\app\Corvanta.exe" '"$INSTDIR\app\build\desktop\main.js"' "$INSTDIR\app\corvanta.ico"
  CreateShortcut "${DESKTOP_SHORTCUT}" "$INSTDIR\app\Corvanta.exe" '"$INSTDIR\app\build\desktop\main.js"' "$INSTDIR\app\corvanta.ico"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayName" "Corvanta"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${UNINSTALL}" "DisplayIcon" "$INSTDIR\app\corvanta.ico"
  WriteRegStr HKCU "${UNINSTALL}" "UninstallString" '"$INSTDIR\uninstall.exe"'
  WriteRegDWORD HKCU "${UNINSTALL}" "NoModify" 1
  WriteRegDWORD HKCU "${UNINSTALL}" "NoRepair" 1

  IfSilent done
  Exec '"$INSTDIR\app\Corvanta.exe" "$INSTDIR\app\build\desktop\main.js"'
  done:
SectionEnd

Section "Uninstall"
  StrCpy $INSTDIR "$LOCALAPPDATA\Programs\Corvanta"
  again:
  ClearErrors
  IfFileExists "$INSTDIR\app\*.*" 0 closed
  Rename "$INSTDIR\app" "$INSTDIR\old"
  IfErrors 0 closed
    MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "Corvanta este deschis sau termină un import. Închideți programul, așteptați puțin, apoi încercați din nou." /SD IDCANCEL IDRETRY again
    SetErrorLevel 2
    Abort
  closed:
  RMDir /r "$INSTDIR\old"
  RMDir /r "$INSTDIR\new"
  Delete "$INSTDIR\uninstall.exe"
  RMDir "$INSTDIR"
  Delete "${SHORTCUT}"
  Delete "${DESKTOP_SHORTCUT}"
  DeleteRegKey HKCU "${UNINSTALL}"
SectionEnd
