// How people ask to get no more e-mail, in many languages. Accents and capitals do not matter, since many
// people leave them out.

interface Wording {
  /** Phrases that only count when they stand alone between punctuation marks. */
  alone: string;
  /**
   * Phrases that ask to be removed from a list, or to have one's data deleted. People who are interested
   * never write them.
   */
  off?: string;
  /** Phrases that count when the answer contains hardly anything else. */
  anywhere?: string;
  /** The language has no spaces between words. */
  unspaced?: true;
}

/** Greetings and refusals that people write next to the request. They do not count as other content. */
export const REFUSALS =
  'hi|hello|hey|dear|regards|(?:best|kind|warm) (?:regards|wishes)|best|cheers|no|nope|(?:not|no longer) interested|no interest|not for (?:us|me)|not now|hallo|guten tag|sehr geehrte(?:r|s)?|(?:mit )?(?:freundliche|beste|viele|liebe)n? grüße?n?|mfg|lg|vg|nein|(?:wir haben |ich habe )?kein interesse|nicht interessiert|bonjour|cordialement|non|pas intéressée?s?|hola|buenos días|(?:un )?saludos?|no me interesa|no estoy interesad[oa]|buongiorno|salve|(?:cordiali |distinti )?saluti|non mi interessa|non (?:sono|siamo) interessat[oai]|dag|(?:met vriendelijke )?groet(?:en)?|nee|(?:heb )?geen interesse|niet geïnteresseerd|olá|bom dia|(?:com os melhores )?cumprimentos|não|não (?:tenho|temos) interesse|hej|hei|(?:med )?vänliga hälsningar|mvh|nej|nei|(?:inte|ikke) (?:intresserad|interessert|interesseret)|dzień dobry|pozdrawiam|nie|nie jestem zainteresowan[ya]|merhaba|hayır|ilgilenmiyorum|saygılarımla|здравствуйте|нет|не интересно|dobrý den|nemám zájem|ei kiitos';

/** Polite words before and after the request. */
export const POLITE_WORDS =
  'please|pls|kindly|thanks|thank you|thx|bitte|danke|vielen dank|s.il (?:vous|te) pla[iî]t|svp|merci|por favor|gracias|obrigad[oa]|per favore|per cortesia|grazie|alstublieft|alsjeblieft|aub|graag|dank u|bedankt|tack|vänligen|takk|tak|venligst|vennligst|kiitos|proszę|dziękuję|prosím|děkuji|ďakujem|kérem|köszönöm|vă rog|mulțumesc|molim|hvala|моля|благодаря|пожалуйста|спасибо|будь ласка|дякую|παρακαλώ|ευχαριστώ|lütfen|teşekkürler|בבקשה|תודה|נא|אנא|من فضلكم?|رجاء|يرجى|شكرا|لطفا|کृपया|कृपया|धन्यवाद|làm ơn|cảm ơn|xin|tolong|mohon|terima kasih|请|請|谢谢|謝謝|お願いします|ありがとうございます|부탁드립니다|부탁드려요|감사합니다|กรุณา|ขอบคุณ';

/**
 * Each entry holds regular expression source, and `opt-out.ts` joins the entries of all languages,
 * so a phrase counts whatever language surrounds it. Write letters in lower case: the text is
 * lowercased first and the expressions have no `i` flag. Accents may stay, because `plainWords`
 * strips them from pattern and text alike: `désinscrire` becomes `desinscrire` and matches
 * "Désinscrire". In `off` and `anywhere`, each line is one alternative, so a phrase must not run
 * over two lines, while `alone` is joined unsplit and must stay on one. Backslashes are doubled to
 * survive the string literal. `unspaced` entries are matched without word boundaries, even inside
 * longer words.
 */
export const WORDINGS: Wording[] = [
  {
    alone:
      'unsubscribe(?: me)?|unsub|unsubcribe|unsuscribe|stop|remove(?: me)?(?: from list)?|take me off|leave (?:me|us) alone|opt[ -]out|(?:do not|don.?t) (?:contact|follow up|write|e-?mail)',
    off: `
      remove me from (?:your|the) (?:(?:mailing|email|contact) )?list
      take me off (?:your|the|this) (?:(?:mailing|email|contact) )?list
      (?:remove|delete|erase|take) (?:me|us) (?:from|off) (?:your|the|this) \\p{L}+
      (?:remove|delete|erase|take) my (?:e-?mail|contact|personal)?(?: ?address| ?data| ?details)? (?:from|off) your \\p{L}+
      (?:remove|delete|erase) (?:all )?(?:of )?(?:my|our|this) (?:(?:contact|personal) )?(?:address|data|details|information|e-?mail)(?!(?: address)? from the)
      unsubscribe (?:me|us|this)`,
    anywhere: `
      unsubscribe
      opt(?:ing)?[ -]out
      stop (?:e-?mailing|mailing|contacting|messaging|spamming|writing to|writing) (?:me|us)
      (?<!(?:we|i|you|they|who|people|customers|clients)(?: \\p{L}+)? )(?:do not|don.?t|never) (?:ever )?(?:e-?mail|contact|message|write to|write|reach out|get in touch|bother)(?: to)? (?:me|us|again|any ?more|this address)(?! (?:by|on|over|via) (?:my |the )?(?:\\p{L}+ )?(?:phone|mobile|number|whatsapp))
      (?:cease|refrain from) (?:all |any |further |sending )*(?:contact|e-?mail|messag)\\p{L}*
      no (?:more|further) e-?mails
      (?<!(?:we|i|you|they|who|people|customers|clients)(?: \\p{L}+)? )(?:do not|don.?t|never|stop) send(?:ing)? (?:me |us )?(?:anymore |any |further |more |such |these |this |your )*(?:e-?mails?|messages?|mails?|spam)
      stop (?:these|this|the|your) (?:e-?mails?|messages?|mails?|spam)
      (?:do not|don.?t) (?:want|wish) to (?:be contacted|hear from you)
      (?:(?:do not|don.?t) (?:want|wish)|prefer not) to (?:receive|get) (?:anymore |any |further |more |such |these |this |your )*(?:e-?mails?|messages?|mails?|spam)`,
  },
  {
    // German
    alone: 'stopp|(?:mich )?(?:abmelden|abbestellen|austragen|entfernen)|newsletter abbestellen|abmeldung',
    off: `
      (?:aus|von) \\p{L}+ (?:e-?mail-?|mailing-?)?(?:verteiler|liste|verteilerliste) (?:zu )?(?:entfernen|streichen|löschen|austragen)
      aus \\p{L}+ (?:e-?mail-?|mailing-?)?verteiler (?:zu )?nehmen
      (?:entfernen|streichen|nehmen|löschen|tragen) sie (?:mich|uns|meine adresse) (?:bitte )?(?:aus|von)
      (?:lösch|entfern)(?:en|t|e) (?:sie )?(?:\\p{L}+ ){0,2}(?:meine|unsere) (?:\\p{L}+ )?(?:daten|(?:e-?)?(?:mail)?-?adresse|e-?mail|kontakt\\p{L}*)
      (?:meine|unsere) (?:\\p{L}+ )?(?:daten|(?:e-?)?(?:mail)?-?adresse|e-?mail) (?:bitte )?(?:zu )?(?:löschen|entfernen)`,
    anywhere: `
      keine (?:weiteren?|werbe-?) ?(?:e-?mails?|mails?|nachrichten|werbung)
      keine (?:e-?mails?|mails|nachrichten|werbung) mehr(?! (?:\\p{L}+ ){0,3}(?:bekommen|erhalten|gesehen|gefunden))
      unterlassen sie (?:das|dies|es|solche)
      sehen sie (?:bitte )?von (?:weiteren?|jeder) (?:kontakt|e-?mail|mail|nachricht|werbung)\\p{L}*
      hören sie (?:bitte )?auf,? (?:mir|mich|uns)
      widerspreche (?:ich )?(?:hiermit )?der (?:weiteren )?(?:nutzung|verwendung|verarbeitung|speicherung)
      (?:kontaktieren|schreiben) sie (?:mich|mir|uns) (?:bitte )?nicht
      nicht (?:mehr|weiter) (?:melden|kontaktier|(?:an)?(?:zu)?schreib|an(?:zu)?mail)\\p{L}*`,
  },
  {
    // French
    alone:
      '(?:me )?(?:désabonner|désinscrire)|désabonne[rz][ -]moi|désinscri(?:re|vez)[ -]moi|désabonnement|désinscription|arrêt(?:er|ez)?',
    off: `
      (?:désabonne[rz]|désinscri(?:re|vez|s)|retire[rz]|supprime[rz])[ -](?:moi|nous) de
      me (?:désabonner|désinscrire|retirer|supprimer)
      (?:supprim|effac|retir)(?:er|ez) (?:mon|mes|notre|nos) (?:\\p{L}+ )?(?:adresse|données|coordonnées|e-?mail)`,
    anywhere: `
      ne (?:plus|pas) (?:me |nous |m.)(?:contacter|écrire|envoyer|adresser|importuner)
      arrêtez de (?:me |nous |m.)(?:contacter|écrire|envoyer)
      ne (?:me |nous |m.)(?:contactez|écrivez|envoyez|adressez|importunez) (?:plus|pas)
      ne (?:veux|souhaite|désire|souhaitons) plus (?:recevoir|être contacté)`,
  },
  {
    // Spanish
    alone:
      '(?:dar(?:me|se)? de )?baja|cancelar(?: (?:la )?suscripción)?|desuscribir(?:me|se)?|no más correos|eliminar|quitar',
    off: `
      (?:d[ae]r?me|denme|dar(?:me|nos)|d[eé](?:me|nos)) de baja
      (?:borr|elimin|quit|sac)(?:a|e|en|ar)(?:me|nos) de (?:su|la|tu|esta)
      (?:borr|elimin|quit)(?:a|e|en|ar) (?:mi|mis|nuestros?) (?:correo|e-?mail|dirección|datos)`,
    anywhere: `
      no me (?:escriba|contacte|envíe|mande)n? más
      no (?:quiero|deseo|queremos|deseamos) recibir más
      (?:dejen?|deje|deja) de (?:escribir|contactar|enviar|mandar)(?:me|nos)`,
  },
  {
    // Portuguese
    alone:
      'cancelar(?: (?:a )?(?:inscrição|subscrição|assinatura))?|descadastrar|remover|sair da lista|parar',
    off: `
      (?:me )?(?:remov|retir|tir|exclu|descadastr)(?:a|e|am|em|er|ir|ar)(?:-me)? (?:me )?d(?:a|esta|essa) (?:sua )?lista
      (?:remov|retir|apag|elimin|exclu)(?:a|e|am|em|er|ir|ar) (?:os? )?(?:meus?|nossos?) (?:e-?mail|endereço|contac?to|dados)`,
    anywhere: `
      não (?:me|nos) (?:envie|mande|contacte|contate|escreva)m? mais
      não (?:quero|desejo|queremos|desejamos) (?:mais )?receber
      pare(?:m)? de (?:me |nos )?(?:enviar|mandar|contactar|contatar|escrever)`,
  },
  {
    // Italian
    alone:
      'cancella(?:mi|temi|re|zione)|disiscriv(?:imi|etemi|ere|ermi)|rimuov(?:imi|etemi|ere)|annulla iscrizione|basta',
    off: `
      (?:cancell|rimuov|elimin)(?:a|i|ate|ete|are|ere) (?:il mio|la mia|i miei|i nostri) (?:indirizzo|e-?mail|mail|dati|contatt[oi])
      (?:cancell|rimuov|togli|disiscriv)(?:a|i|e|ate|ete|er|ar)?(?:mi|ci|temi|teci) da(?:l|lla|ll.\\p{L}+)?`,
    anywhere: `
      non (?:mi |ci )?(?:scriv|contatt|invi|mand)(?:a|e|i|ete|ate|er|ar|ere|are)(?:mi|temi|ci|teci)? più
      non (?:voglio|desidero|vogliamo|desideriamo) (?:più )?ricevere`,
  },
  {
    // Dutch
    alone: 'afmelden|uitschrijven|stoppen|verwijder(?:en)?|(?:mij|me) (?:afmelden|uitschrijven|verwijderen)',
    off: `
      (?:schrijf|meld|haal|verwijder) (?:mij|me|ons) (?:\\p{L}+ )?(?:uit|af|van)
      verwijder (?:mijn|onze) (?:gegevens|adres|(?:e-?)?mail(?:adres)?)`,
    anywhere: `
      geen (?:e-?)?(?:mails?|berichten) meer(?! (?:\\p{L}+ ){0,3}(?:gekregen|ontvangen|gezien))
      (?:mij|me|ons) niet (?:meer|langer) (?:te )?(?:mailen|benaderen|contacteren|schrijven)
      neem geen contact meer
      stop met (?:mailen|schrijven|sturen)
      (?:stuur|mail|benader|contacteer) (?:mij|me|ons) niet`,
  },
  {
    // Swedish, Norwegian, Danish
    alone:
      'avregistrera(?: mig)?|avsluta prenumerationen?|avprenumerera|stopp|meld (?:meg|mig) (?:av|ut|fra)|avmeld(?:ing)?|afmeld(?: mig)?|frameld(?: mig)?|sluta',
    off: `
      ta bort mig från
      (?:ta bort|radera|slett|slet|fjern) (?:min|mitt|mit|mina|mine) (?:adress\\p{L}*|e-?post\\p{L}*|mail\\p{L}*|uppgifter|data|oplysninger)
      (?:fjern|slet|slett) (?:mig|meg|oss|os) (?:fra|av)
      (?:meld|stryk) (?:mig|meg|oss|os) (?:av|fra|från|ut)`,
    anywhere: `
      (?:vill|ønsker|önskar) (?:inte|ikke) (?:ha|få|motta|modtage) (?:fler|flere)
      (?:sluta|slutt|stop) (?:att |å |med at )?(?:maila|mejla|skriva|skicka|kontakta|skrive|sende|kontakte)
      (?:inga|ingen) (?:fler|flere) (?:mejl|mail|e-?post)\\p{L}*
      ikke (?:kontakt|skriv til|send) (?:meg|mig|oss|os)
      (?:kontakta|kontakt|mejla|maila) (?:mig|meg|oss|os) (?:inte|ikke)`,
  },
  {
    // Finnish, Estonian
    alone: 'peruuta(?: tilaus)?|poista(?: minut)?|lopeta|loobu(?:n)?|eemalda(?:ge)?(?: mind)?',
    off: `
      (?:poista|poistakaa) (?:minut|meidät)
      eemaldage mind`,
    anywhere: `
      älkää? (?:lähettäkö|lähetä|ottako) (?:enää|minulle)
      en halua (?:enää )?(?:saada|vastaanottaa)
      ärge (?:saatke|kirjutage) (?:mulle )?enam`,
  },
  {
    // Polish
    alone: 'wypisz(?: mnie)?|(?:mnie )?wypisać(?: mnie)?|wypisuję się|rezygnuję|usuń(?: mnie)?|rezygnacja',
    off: `
      (?:wypisz|wypisać|usuń|usunąć|usunięcie|wykreśl)(?:cie)? (?:mnie|nas|mojego) (?:\\p{L}+ )?z
      (?:mnie|nas) (?:usunąć|wypisać|wykreślić) (?:\\p{L}+ )?z
      (?:usuń|usunąć|usunięcie)(?:cie)? (?:mój|moje|moich|mojego) (?:adres\\p{L}*|dane|danych|e-?mail\\p{L}*)`,
    anywhere: `
      (?:proszę )?(?:nie|więcej nie) (?:pisać|wysyłać|kontaktować|wysyłajcie|piszcie)(?: się)?(?: do mnie| ze mną| mi)? więcej
      o nie ?(?:przesyłanie|przysyłanie|wysyłanie|kontaktowanie)
      więcej (?:do mnie |do nas )?nie (?:pisać|wysyłać|kontaktować|wysyłajcie|piszcie|pisz|wysyłaj)
      nie (?:chcę|życzę sobie) (?:(?:więcej|takich|tych|żadnych) )*(?:otrzymywać|dostawać|kontaktu|wiadomości|e-?maili|maili)`,
  },
  {
    // Czech, Slovak
    alone:
      'odhlásit(?: (?:se|mě))?|odhlásiť(?: (?:sa|ma))?|odhlaste mě|odhláste ma|zrušit odběr|zrušiť odber|neposílat|neposielať',
    off: `
      (?:odhl[aá]s(?:te|it|iť)|vymaž(?:te)?|vyřa[dď](?:te|it)|odstra[nň](?:te|it|iť)) (?:mě|mne|ma|nás) (?:\\p{L}+ )?(?:z|ze|zo)`,
    anywhere: `
      (?:už|již) (?:mi|nám) (?:ne(?:posílejte|pište|posielajte|píšte))
      ne(?:posílejte|pište|posielajte|píšte|kontaktujte) (?:mi|nám|mě|ma|nás)
      nepřeji si (?:dostávat|další|být)
      neprajem si (?:dostávať|ďalšie|byť)`,
  },
  {
    // Hungarian
    alone: 'leiratkoz(?:ás|om|ni)|töröljön?|töröljenek|leállítás',
    off: `
      (?:töröljön|töröljenek|vegyenek|vegyen) (?:\\p{L}+ )?(?:le |ki )?a (?:lev[eé]lező)?list[aá]\\p{L}*`,
    anywhere: `
      ne (?:írjon|írjanak|küldjön|küldjenek|keressen|keressenek) (?:nekem )?(?:több|többet|többé)
      nem (?:kérek|szeretnék|kívánok) több`,
  },
  {
    // Romanian
    alone: 'dezabon(?:are|ați-mă|ează-mă)|dezabonează|ștergeți-mă|renunț',
    off: `
      (?:dezabonați|ștergeți|scoateți|eliminați)-?(?: ?)m[aă]`,
    anywhere: `
      nu (?:îmi|imi|mă|ne) mai (?:trimite|scrie|contacta)\\p{L}*
      nu (?:mai )?doresc să (?:mai )?primesc`,
  },
  {
    // Croatian, Serbian, Bosnian, Slovenian
    alone: 'odjav(?:a|i me|ite me|i|ite)|odjavljujem se|ukloni(?:te)? me|odstrani(?:te)? me',
    off: `
      (?:odjavite|uklonite|izbrišite|obrišite|odstranite|maknite) me (?:s|sa|iz|z)`,
    anywhere: `
      (?:nemojte|ne želim) (?:mi |me )?(?:više|viš?e) (?:slati|pisati|kontaktirati|primati)
      ne želim (?:več )?prejemati`,
  },
  {
    // Bulgarian
    alone: 'отпиши(?:те)? ме|отписване|спрете',
    off: `
      (?:отпишете|премахнете|изтрийте|махнете) ме от`,
    anywhere: `
      не ми (?:пишете|изпращайте) повече
      не желая да получавам`,
  },
  {
    // Russian, Ukrainian
    alone:
      'отпис(?:аться|ка)|отпишите(?: меня)?|стоп|удалите(?: меня)?|відпис(?:атися|ка)|відпишіть(?: мене)?|видаліть(?: мене)?',
    off: `
      (?:отпишите|удалите|исключите|уберите|вычеркните) (?:меня|нас|мой адрес) (?:\\p{L}+ )?из
      (?:відпишіть|видаліть|виключіть|приберіть) (?:мене|нас) (?:\\p{L}+ )?(?:з|із)`,
    anywhere: `
      больше не (?:пишите|звоните|присылайте)
      (?:больше )?не (?:пишите|присылайте|отправляйте|беспокойте|шлите) (?:мне|нам|меня|нас)
      (?:больше|прошу) (?:мне |нам )?(?:больше )?не (?:писать|присылать|отправлять|беспокоить)
      не (?:хочу|желаю) (?:больше )?получать
      (?:більше )?не (?:пишіть|надсилайте|турбуйте) (?:мені|нам|мене|нас)
      не (?:хочу|бажаю) (?:більше )?отримувати`,
  },
  {
    // Lithuanian, Latvian
    alone: 'atsisakau|atsisakyti|atrakstīties|atrakstīt',
    off: `
      (?:pašalinkite|išbraukite) mane iš
      (?:izņemiet|svītrojiet|dzēsiet) mani no`,
    anywhere: `
      (?:nebesiųskite|nerašykite) man
      (?:nesūtiet|nerakstiet) man vairs`,
  },
  {
    // Greek
    alone: 'διαγραφή|διαγράψτε με|απεγγραφή|κατάργηση εγγραφής|σταματήστε',
    off: `
      (?:διαγράψτε|αφαιρέστε|βγάλτε) με από`,
    anywhere: `
      μη(?:ν)? μου (?:ξανα)?(?:στέλνετε|στείλετε|γράφετε|γράψετε)
      δεν (?:θέλω|επιθυμώ) να (?:λαμβάνω|ξαναλάβω)`,
  },
  {
    // Turkish, Azerbaijani
    alone:
      'abonelikten (?:çık|çıkar|ayrıl|çıkmak istiyorum)|üyelikten çık(?:ar)?|listeden çıkar(?:ın)?|dur(?:durun)?|iptal',
    off: `
      (?:beni|bizi|adresimi) (?:\\p{L}+ )?(?:\\p{L}+ )?(?:listeden|listenizden|listesinden|abonelikten) (?:çıkar|sil)\\p{L}*`,
    anywhere: `
      bir daha (?:\\S+ )?(?:yazma|gönderme|atma)(?:yın|yınız)
      (?:bana|bize) (?:bir daha|artık) (?:\\S+ )?(?:yazma|gönderme|atma)\\p{L}*
      (?:almak|gelmesini) istemiyor\\p{L}*`,
  },
  {
    // Hebrew
    alone: 'הסר(?:ה|ו)?(?: אותי)?|להסיר(?: אותי)?|הסירו אותי|ביטול מנוי|תפסיקו',
    off: `
      (?:הסירו|להסיר|תסירו|הסר|הורידו|תורידו|מחקו) (?:נא )?אותי מ\\p{L}*`,
    anywhere: `
      (?:אל|לא) (?:תשלחו|לשלוח|תפנו|לפנות|תכתבו) (?:לי|אליי|אלי)
      לא (?:מעוניין|מעוניינת|רוצה) לקבל`,
  },
  {
    // Arabic, Persian
    alone: 'إلغاء(?: الاشتراك)?|أوقف(?:وا)?(?: الرسائل)?|توقف(?:وا)?|احذفوني|احذفني|لغو اشتراک|لغو',
    off: `
      (?:احذف|أزل|ازل)(?:ني|وني|ونى)? من
      (?:أرغب في |أريد )?إلغاء اشتراكي
      مرا از (?:\\p{L}+ )?(?:لیست|فهرست)`,
    anywhere: `
      (?:لا|عدم) (?:ترسل|ترسلوا|تراسلني|تراسلوني|إرسال|مراسلتي)
      لا (?:أريد|أرغب في) (?:تلقي|استلام|رسائل)
      دیگر (?:به من |برای من )?(?:ایمیل|پیام)\\p{L}* (?:نفرست|ندهید|نزنید)\\p{L}*`,
  },
  {
    // Hindi
    alone: 'सदस्यता समाप्त(?: करें)?|सदस्यता रद्द(?: करें)?|बंद करें|हटाएं|हटाएँ',
    off: `
      मुझे (?:\\S+ )?(?:सूची|लिस्ट) से हटा\\S*`,
    anywhere: `
      मुझे (?:\\S+ )?(?:ईमेल|मेल|संदेश) (?:न|मत) भेज\\S*`,
    unspaced: true,
  },
  {
    // Vietnamese
    alone: 'hủy đăng ký|huỷ đăng ký|ngừng|dừng lại',
    off: `
      (?:xóa|xoá|gỡ|loại) (?:tên )?(?:tôi|mình|chúng tôi) (?:ra )?khỏi`,
    anywhere: `
      (?:đừng|không|ngừng) (?:gửi|liên hệ|liên lạc)(?: thêm)?(?: \\p{L}+)? (?:cho|với) (?:tôi|chúng tôi)
      không muốn nhận`,
  },
  {
    // Indonesian, Malay
    alone: 'berhenti(?: (?:berlangganan|melanggan))?|hapus(?: saya)?',
    off: `
      (?:hapus|keluarkan|buang) (?:saya|kami|nama saya|email saya) dari`,
    anywhere: `
      (?:jangan|tolong jangan) (?:kirim|hubungi|hantar|email)(?:i|kan)?(?: \\p{L}+)? (?:saya|kami|lagi)
      tidak (?:ingin|mau|mahu) (?:menerima|terima)`,
  },
  {
    // Chinese
    alone: '退订|退訂|取消订阅|取消訂閱|退出|停止',
    off: `
      (?:将|將|把)(?:我|我们|我們)从?從?.{0,10}(?:名单|名單|列表|清單).{0,4}(?:移除|删除|刪除|去掉)
      从.{0,10}(?:名单|列表).{0,4}(?:移除|删除)我?`,
    anywhere: `
      (?:不要|别|別|勿|停止)再?(?:给|給|向)?(?:我|我们|我們)?(?:发送?|發送?|寄送?)(?:送)?(?:任何)?(?:邮件|郵件|电邮|電郵|广告|廣告|信)
      (?:不要|别|別)再(?:联系|聯繫|聯絡|打扰|打擾)
      不(?:想|希望)再?(?:收到|接收)`,
    unspaced: true,
  },
  {
    // Japanese
    alone: '配信停止|配信解除|解除|停止|購読解除|退会',
    off: `
      配信(?:を|の)?(?:停止|解除|中止)(?:を|して|し|希望|お願い|願)
      リスト(?:から)(?:.{0,6})(?:削除|外し|除外)`,
    anywhere: `
      (?:メール|連絡|ご連絡|送信)(?:を|は|の)?(?:送らないで|しないで|不要|お控え|やめて|止めて)
      今後(?:の|は)?(?:メール|ご?連絡)(?:は|を)?(?:不要|結構|お断り)`,
    unspaced: true,
  },
  {
    // Korean
    alone: '수신 ?거부|구독 ?취소|구독 ?해지|그만|중지',
    off: `
      (?:목록|명단|리스트)에서 ?(?:저를 ?|제 ?\\S+ ?)?(?:삭제|제외|빼)
      수신 ?거부(?:합니다|해|요청|를|처리)`,
    anywhere: `
      (?:메일|이메일|연락)(?:을|은|를)? ?(?:더 ?이상 ?)?(?:보내지|하지) ?(?:마|말)
      더 ?이상 ?(?:메일|이메일|연락)\\S* ?(?:받고 ?싶지|원하지|원치)`,
    unspaced: true,
  },
  {
    // Thai
    alone: 'ยกเลิก(?:การ)?(?:สมัคร|สมัครรับข่าวสาร|รับข่าวสาร|รับอีเมล)?|หยุด',
    off: `
      ลบ(?:ฉัน|ผม|ดิฉัน|ชื่อ|อีเมล).{0,20}ออกจาก`,
    anywhere: `
      (?:อย่า|หยุด|ไม่ต้อง|เลิก)ส่ง(?:อีเมล|เมล|ข้อความ)
      ไม่(?:ต้องการ|อยาก)รับ(?:อีเมล|เมล|ข่าวสาร)`,
    unspaced: true,
  },
];
